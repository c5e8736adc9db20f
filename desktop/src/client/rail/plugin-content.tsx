import { Component, type ReactNode } from 'react'

interface Props {
  render(): ReactNode
}

const Rendered = ({ render }: Props) => render()

/** What another plugin draws. If it throws, React logs that and only this goes blank, instead of the whole root. */
export class PluginContent extends Component<Props, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError = () => ({ failed: true })

  override render(): ReactNode {
    return this.state.failed ? null : <Rendered render={this.props.render} />
  }
}
