// The row `desktop-profiles`: the tray's Profile submenu.
import type { Context } from '@tarnel-ai/korvel'
import type { DesktopRuntime, DesktopTrayItem, DesktopTraySubmenuItem } from '../../contracts/runtime.ts'
import type {} from '../../plugin-kit/services.ts'
import { desktopTrayLabel } from '../../plugin-kit/tray-labels.ts'
import { type DesktopProfileSummary, isSelectableProfile } from '../catalog/discovery.ts'
import type { DesktopProfiles } from './profile-service.ts'

export const name = 'desktop-profiles'
export const inject = ['desktopRuntime', 'desktopProfiles']

export function apply(ctx: Context): void {
  ctx.effect(() => {
    const registration = ctx.desktopRuntime.registerTrayItem(
      profileMenu(ctx.desktopRuntime, ctx.desktopProfiles),
    )
    // Follows the service's event, not the menu's own clicks, so changes made by other users of
    // the service refresh the tray as well.
    ctx.on('desktop/profiles-changed', () => registration.refresh())
    return () => registration.dispose()
  }, 'tovu-plugin-desktop: profile tray menu')
}

function profileMenu(runtime: DesktopRuntime, profiles: DesktopProfiles): DesktopTrayItem {
  const profileEntry = (profile: DesktopProfileSummary): DesktopTraySubmenuItem => {
    const selectable = isSelectableProfile(profile)
    // A function, so the running profile is looked up at each call and not fixed when the entry is
    // built.
    const isCurrent = () => profile.name === profiles.current.name
    return {
      type: 'radio',
      label: () =>
        selectable ? profile.name : desktopTrayLabel(runtime.locale, 'unavailableForDesktop', profile.name),
      checked: isCurrent,
      enabled: () => selectable,
      // Choosing the running profile does nothing; any other is persisted and a restart requested.
      invoke: () => (isCurrent() ? undefined : profiles.select(profile.name)),
    }
  }
  const createAndSelect = async (name: string) => {
    // If this throws, nothing is selected. If the selection fails afterwards, the new profile
    // stays.
    profiles.create(name)
    await profiles.select(name)
  }
  const createEntry: DesktopTraySubmenuItem = {
    label: () => desktopTrayLabel(runtime.locale, 'addProfile'),
    invoke: () => runtime.openProfileCreateWindow({ onSubmit: createAndSelect }),
  }
  return {
    group: 'profiles',
    order: 10,
    label: () => desktopTrayLabel(runtime.locale, 'profile', profiles.current.name),
    invoke() {},
    // Lists the profiles afresh at each call, with the entry for adding one last.
    submenu: () => [...profiles.list().map(profileEntry), createEntry],
  }
}
