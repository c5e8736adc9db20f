/*
 * Gives each recovery tab one icon, shared by the tab strip and the panel cards; a tab without an
 * entry fails to compile.
 */
import { Database, History, LifeBuoy, type LucideIcon, Puzzle, Stethoscope, Users } from 'lucide-react'
import type { DesktopRecoveryTab } from '../../contracts/recovery.ts'

export const TAB_ICONS: Record<DesktopRecoveryTab, LucideIcon> = {
  quick: LifeBuoy,
  plugins: Puzzle,
  rollback: History,
  profiles: Users,
  data: Database,
  diagnostics: Stethoscope,
}
