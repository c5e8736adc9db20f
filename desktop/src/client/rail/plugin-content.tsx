// What other plugins draw. If it throws, React logs that and only this goes blank, instead of the whole root.
//
// It may also throw while React removes it. React then tells the nearest boundary that is still there:
// - An entry that is gone would have taken its own boundary along. So `PluginEntries` keeps one for each entry that it
//   has ever drawn, empty from then on.
// - When an entry is registered anew, its boundary draws the new one first, and the old one is removed after that. The
//   boundary can't tell whose error it gets, and draws the new one again. If that is at fault, it fails again, for good.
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
  /** Whether the next error may be that of the entry's predecessor. */
  readonly suspectsPredecessor: boolean
}

const Drawn = ({ entry, draw }: Props) => entry && draw(entry)

export class PluginContent extends Component<Props, State> {
  override state: State = { failed: false, suspectsPredecessor: false }

  static getDerivedStateFromError = () => ({ failed: true })

  /** An entry that was registered anew gets another chance. */
  static getDerivedStateFromProps({ entry }: Props, state: State): State | null {
    if (entry === state.entry) return null
    return { entry, failed: false, suspectsPredecessor: state.entry !== undefined }
  }

  override componentDidCatch(): void {
    if (this.state.suspectsPredecessor) this.setState({ failed: false, suspectsPredecessor: false })
  }

  override render(): ReactNode {
    return this.state.failed ? null : <Drawn {...this.props} />
  }
}

interface EntriesProps {
  readonly entries: readonly DesktopRailEntry[]
  draw(entry: DesktopRailEntry): ReactNode
}

export function PluginEntries({ entries, draw }: EntriesProps) {
  const everDrawn = useRef(new Map<string, DesktopRailEntry>()).current
  for (const entry of entries) everDrawn.set(entry.id, entry)
  return [...everDrawn.values()]
    .sort(compareRailEntries)
    .map((entry) => (
      <PluginContent key={entry.id} entry={entries.includes(entry) ? entry : undefined} draw={draw} />
    ))
}
