// On Windows the desktop puts other providers in place of two of the framework's.
import { evaluate, isExpression, type Patch, type Row } from '@tarnel-ai/korvel-plugin-loader'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { type RowIndex, requiredRow, rowConfig } from './rows.ts'

const FRAMEWORK_SANDBOX = '@tarnel-ai/tovu-pwsh-sandbox'

export function windowsProviders(rows: RowIndex): Patch[] {
  return [...directoryPicker(rows), ...powerShellSandbox(rows)]
}

function directoryPicker(rows: RowIndex): Patch[] {
  // Called for its check alone: a profile without this row throws rather than getting a picker it
  // never had.
  requiredRow(rows, 'directory-picker')
  return [
    { id: 'directory-picker', name: '@tarnel-ai/tovu-host-directory-picker-auto', disabled: true },
    {
      insert: [
        { id: 'desktop-directory-picker-browse-host', name: '@tarnel-ai/tovu-host-directory-picker-browse' },
        {
          id: 'desktop-directory-picker-browse-surface',
          name: '@tarnel-ai/tovu-client-ui-directory-picker-browse',
        },
      ],
    },
  ]
}

/** A sandbox that the user has replaced or switched off stays that way. */
function powerShellSandbox(rows: RowIndex): Patch[] {
  const row = rows.get('pwsh-sandbox')
  // This also covers a profile without the row, whose name is then undefined.
  if (row?.name !== FRAMEWORK_SANDBOX || isDisabledOnWindows(row)) return []
  // Carries over the row's configuration and its `disabled` value. An expression is copied
  // unevaluated, so it still decides when the new row is loaded.
  const replacement: Row = {
    id: 'desktop-windows-pwsh-sandbox',
    name: `${DESKTOP_PACKAGE_NAME}/windows-pwsh-sandbox`,
    ...(row.disabled !== undefined && { disabled: row.disabled }),
    config: rowConfig(row),
  }
  return [{ id: 'pwsh-sandbox', name: FRAMEWORK_SANDBOX, disabled: true }, { insert: [replacement] }]
}

/**
 * A plain value disables the row only if it is exactly true. An expression is evaluated against an
 * object that inherits from `process` but reports `win32`, so `process.platform !== 'win32'` gives
 * false on any system and the row counts as enabled. The real `process` is not changed.
 */
function isDisabledOnWindows({ disabled }: Row): boolean {
  if (!isExpression(disabled)) return disabled === true
  const onWindows: unknown = Object.create(process, { platform: { value: 'win32' } })
  return Boolean(evaluate({ process: onWindows }, disabled))
}
