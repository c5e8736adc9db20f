/*
 * Fills the brand slots of the sidebar and the conversation with a mark and a name. Its
 * registrations share one exported priority, so other packages can refer to the number instead of
 * repeating it.
 */
import type {} from '@tarnel-ai/tovu-client-ui-conversation/client'
import { Icon } from '@tarnel-ai/tovu-client-ui-renderer/client'
import type {} from '@tarnel-ai/tovu-client-ui-sidebar/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'

export const OFFICIAL_BRAND_PRIORITY = 0

function Mark({ size }: { size: number }) {
  return (
    <span style={{ display: 'flex', color: 'var(--vrx-alias-brand-primary)' }}>
      <Icon name="spark" size={size} />
    </span>
  )
}

const Name = () => <strong style={{ fontSize: 16, fontWeight: 600 }}>Tovu</strong>

export const inject = ['slots']

export function apply({ slots }: ClientContext): void {
  const priority = OFFICIAL_BRAND_PRIORITY
  // One component serves both places because it takes its size as a prop.
  for (const name of ['sidebar.brand.mark', 'conversation.hero.brand.mark'] as const) {
    slots.inject(name, () => slots.register({ name, priority }, Mark))
  }
  slots.inject('sidebar.brand.name', () => slots.register({ name: 'sidebar.brand.name', priority }, Name))
}
