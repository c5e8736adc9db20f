import * as icons from '@ant-design/icons'
import type { ComponentType, ReactNode } from 'react'
import { isRecord } from '../../contracts/records.ts'
import type { DesktopRailIcon } from './store.ts'

/** The set also exports plain functions and a context provider, none of which draws. */
function isIcon(value: unknown): value is ComponentType {
  return isRecord(value) && 'render' in value
}

/** A misspelt name draws a question mark, so that it gets noticed. */
export function resolveRailIcon(icon: DesktopRailIcon): ReactNode {
  if (typeof icon !== 'string') return icon
  const named: unknown = Reflect.get(icons, icon)
  const Icon = isIcon(named) ? named : icons.QuestionOutlined
  return <Icon />
}
