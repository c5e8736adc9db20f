/*
 * Offers the diagnostics export and, when the state allows it, links to the configuration files.
 * The diagnostics status picks both text and action: saved shows the filename and a link to show
 * the file, while saving and failed keep the export link.
 */
import { Download, FileArchive, FileCog, FileJson, FilePen, FolderOpen, Settings } from 'lucide-react'
import { ActionLink, CodeBlock, type PanelProps, ToolCard } from '../parts.tsx'

/**
 * Maps a status to the key of its text in the copy. The const assertion keeps the keys literal,
 * which lets copy[...] type check; a new status needs an entry here.
 */
const STATUS_TEXTS = {
  saving: 'savingDiagnostics',
  saved: 'diagnosticsSaved',
  failed: 'diagnosticsFailed',
} as const

/**
 * Each entry holds an action, a copy key and an icon. The literal action types let { action } pass
 * as a recovery action, and the order fills the two-column grid row by row, so settings and
 * profile patch share the first row.
 */
const CONFIGURATION_FILES = [
  ['open-settings-document', 'openSettingsDocument', Settings],
  ['open-profile-patch', 'openProfilePatch', FilePen],
  ['open-profile-manifest', 'openProfileManifest', FileJson],
  ['open-profile-directory', 'openProfileDirectory', FolderOpen],
] as const

export function DiagnosticsPanel({ state: { diagnostics, configurationAvailable }, copy }: PanelProps) {
  return (
    <>
      <ToolCard icon={FileArchive} title={copy.diagnostics} text={copy[STATUS_TEXTS[diagnostics.status]]}>
        {diagnostics.status === 'saved' && <CodeBlock>{diagnostics.filename}</CodeBlock>}
        <div className="flex items-center justify-between gap-6">
          <p className="text-xs text-muted-foreground">{copy.privacy}</p>
          {diagnostics.status === 'saved' ? (
            <ActionLink to={{ action: 'show-diagnostics' }} icon={FolderOpen}>
              {copy.showDiagnostics}
            </ActionLink>
          ) : (
            <ActionLink to={{ action: 'export-diagnostics' }} icon={Download}>
              {copy.saveDiagnostics}
            </ActionLink>
          )}
        </div>
      </ToolCard>
      {configurationAvailable && (
        <ToolCard icon={FileCog} title={copy.configurationFiles} text={copy.configurationFilesBody}>
          <div className="grid grid-cols-2 gap-2">
            {CONFIGURATION_FILES.map(([action, text, icon]) => (
              <ActionLink key={action} to={{ action }} icon={icon}>
                {copy[text]}
              </ActionLink>
            ))}
          </div>
        </ToolCard>
      )}
    </>
  )
}
