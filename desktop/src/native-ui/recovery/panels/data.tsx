/*
 * Shows the current data directory and offers to change it, restore the default or do a factory
 * reset. Whether the editor is open is decided by directory.editing in the state: begin, browse,
 * cancel and apply just send an action, and the panel shows whatever state it is given. The text
 * being typed is the exception, as it lives in React state and in a module variable.
 */
import { FolderOpen, FolderPen, RotateCcw, Trash2 } from 'lucide-react'
import { useId, useState } from 'react'
import { type DesktopStartupRecoveryAction, MAX_RECOVERY_PATH_BYTES } from '../../../contracts/recovery.ts'
import { onEnter } from '../../shared/enter-key.ts'
import { Alert } from '../../shared/kit/alert.tsx'
import { Button } from '../../shared/kit/button.tsx'
import { Input } from '../../shared/kit/input.tsx'
import { ActionLink, ActionRow, actionHref, CodeBlock, type PanelProps, ToolCard } from '../parts.tsx'
import { TAB_ICONS } from '../tab-icons.ts'

export function DataManagementPanel({ state, copy }: PanelProps) {
  const directory = state.dataDirectory
  // Without directory data this alert replaces the whole panel, the factory reset card included.
  if (!directory) return <Alert title={copy.resetAndDataManagement}>{copy.dataDirectoryUnavailable}</Alert>
  return (
    <>
      <ToolCard icon={TAB_ICONS.data} title={copy.dataManagement} text={copy.dataManagementBody}>
        <div className="space-y-1.5">
          <p className="text-xs text-muted-foreground">{copy.currentDataDirectory}</p>
          <CodeBlock>{directory.currentDirectory}</CodeBlock>
        </div>
        {directory.editing ? (
          <DataDirectoryEditor state={state} copy={copy} />
        ) : (
          <ActionRow>
            {!directory.usingDefaultDirectory && (
              <ActionLink to={{ action: 'restore-default-data-directory' }} icon={RotateCcw}>
                {copy.restoreDefaultDataDirectory}
              </ActionLink>
            )}
            <ActionLink to={{ action: 'begin-change-data-directory' }} icon={FolderPen} variant="default">
              {copy.changeDataDirectory}
            </ActionLink>
          </ActionRow>
        )}
      </ToolCard>
      <ToolCard icon={Trash2} title={copy.factoryReset} text={copy.factoryResetBody} destructive>
        <ActionRow>
          <ActionLink to={{ action: 'factory-reset' }} icon={Trash2} variant="destructive">
            {copy.factoryResetAction}
          </ActionLink>
        </ActionRow>
      </ToolCard>
    </>
  )
}

/**
 * Sends the same kind of address that the links carry in their href, but from a handler. Apply
 * needs this because its path is known only at the moment of sending.
 */
const send = (action: DesktopStartupRecoveryAction) => location.assign(actionHref(action))

/** Outlives the editor, which is unmounted while the user looks at another tab. */
let typedText: string | undefined

function DataDirectoryEditor({ state, copy }: PanelProps) {
  const fieldId = useId()
  // The first value that is set wins: text typed since the page loaded, then the draft from the
  // state, then an empty field. Because of ?? instead of ||, a field the user has cleared stays
  // cleared after a tab change and does not fall back to the draft.
  const [text, setText] = useState(typedText ?? state.dataDirectory?.draftDirectory ?? '')
  // Both the disabled check and the sent action use the trimmed text: "  /data " goes out as
  // "/data", and spaces alone count as no path.
  const path = text.trim()
  // Enter in the field calls this without passing through the disabled button, so the check for an
  // empty path is needed here too.
  const apply = () => {
    if (path) send({ action: 'apply-data-directory', path })
  }
  return (
    <>
      <div className="flex flex-col gap-1.5">
        <label htmlFor={fieldId} className="text-xs text-muted-foreground">
          {copy.dataDirectoryPath}
        </label>
        <div className="flex gap-2">
          <Input
            id={fieldId}
            autoFocus
            maxLength={MAX_RECOVERY_PATH_BYTES}
            placeholder={copy.dataDirectoryPlaceholder}
            value={text}
            onChange={(event) => {
              // Written on each change, along with the React state, so that a remounted editor
              // starts from the latest text.
              typedText = event.target.value
              setText(typedText)
            }}
            onKeyDown={onEnter(apply)}
          />
          <Button variant="outline" onClick={() => send({ action: 'browse-data-directory' })}>
            <FolderOpen />
            {copy.browse}
          </Button>
        </div>
      </div>
      <ActionRow>
        <Button variant="outline" onClick={() => send({ action: 'cancel-change-data-directory' })}>
          {copy.cancelDataDirectoryChange}
        </Button>
        <Button disabled={!path} onClick={apply}>
          {copy.applyDataDirectory}
        </Button>
      </ActionRow>
    </>
  )
}
