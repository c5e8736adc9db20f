/*
 * Lists the bundles of the snapshot with owner, disabled badge and, where the bundle's action is
 * uninstall, a link. That link asks for a preview by bundle id and not for the removal itself.
 * Which bundles can be removed is decided in the state, not worked out here from owner or status.
 */
import { Trash2 } from 'lucide-react'
import { Alert } from '../../shared/kit/alert.tsx'
import { Badge } from '../../shared/kit/badge.tsx'
import { ActionLink, type PanelProps, ToolCard } from '../parts.tsx'
import { TAB_ICONS } from '../tab-icons.ts'

/**
 * Owner values are not all copy keys: profile, for example, is shown with the profileDependency
 * text.
 */
const OWNER_TEXTS = { core: 'core', profile: 'profileDependency', external: 'external' } as const

export function PluginsPanel({ state: { snapshot }, copy }: PanelProps) {
  // A missing snapshot differs from an empty one: the first gives this alert, the second a plain
  // line inside the card.
  if (!snapshot) {
    return (
      <Alert variant="destructive" title={copy.plugins}>
        {copy.pluginsUnavailable}
      </Alert>
    )
  }
  return (
    <ToolCard icon={TAB_ICONS.plugins} title={copy.plugins} text={copy.pluginsBody}>
      {snapshot.bundles.length === 0 ? (
        <p className="text-muted-foreground">{copy.pluginsEmpty}</p>
      ) : (
        <ul className="-mb-2.5 divide-y border-t">
          {snapshot.bundles.map(({ bundleId, packageName, owner, status, action }) => (
            <li key={bundleId} className="flex items-center gap-3 py-2.5">
              <div className="min-w-0 flex-1">
                <p className="truncate font-medium select-text">{packageName}</p>
                <p className="text-xs text-muted-foreground">{copy[OWNER_TEXTS[owner]]}</p>
              </div>
              {status === 'disabled' && <Badge>{copy.disabled}</Badge>}
              {action === 'uninstall' && (
                <ActionLink
                  to={{ action: 'preview-uninstall', id: bundleId }}
                  icon={Trash2}
                  variant="destructive"
                >
                  {copy.uninstall}
                </ActionLink>
              )}
            </li>
          ))}
        </ul>
      )}
    </ToolCard>
  )
}
