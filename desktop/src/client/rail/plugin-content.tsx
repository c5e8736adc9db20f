// What other plugins draw. If it throws, React logs that and only this goes blank, instead of the whole root.
import { Component, type ReactNode, useRef } from 'react'
import { compareRailEntries, type DesktopRailEntry } from './store.ts'

interface Props {
  /** Absent once it is gone. */
  readonly entry: DesktopRailEntry | undefined
  draw(entry: DesktopRailEntry): ReactNode
}

interface State {
  readonly entry?: DesktopRailEntry
  readonly failed: boolean
  /** Whether the next failure may be that of a replaced entry, which threw as it gave way. */
  readonly excused: boolean
}

const Drawn = ({ entry, draw }: Props) => entry && draw(entry)

export class PluginContent extends Component<Props, State> {
  override state: State = { failed: false, excused: false }

  static getDerivedStateFromError = () => ({ failed: true })

  /** An entry that was registered anew gets another chance. */
  static getDerivedStateFromProps({ entry }: Props, state: State): State | null {
    return entry === state.entry ? null : { entry, failed: false, excused: state.entry !== undefined }
  }

  override componentDidCatch(): void {
    if (this.state.excused) this.setState({ failed: false, excused: false })
  }

  override render(): ReactNode {
    return this.state.failed ? null : <Drawn {...this.props} />
  }
}

interface EntriesProps {
  readonly entries: readonly DesktopRailEntry[]
  draw(entry: DesktopRailEntry): ReactNode
}

/** Outlasts the entries: what one throws while it is removed is only caught by something that stays. */
export function PluginEntries({ entries, draw }: EntriesProps) {
  const known = useRef(new Map<string, DesktopRailEntry>()).current
  for (const entry of entries) known.set(entry.id, entry)
  return [...known.values()]
    .sort(compareRailEntries)
    .map((entry) => (
      <PluginContent key={entry.id} entry={entries.includes(entry) ? entry : undefined} draw={draw} />
    ))
}
