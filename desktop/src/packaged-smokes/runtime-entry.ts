// Started by a packaging run, from inside the archive, to prove what only a finished package can show.
// The running product never starts it.
import { APPLICATION_ARCHIVE } from '../base/application-archive.ts'
import { PACKAGED_RUNTIME_MARKER } from '../contracts/packaged-smokes.ts'
import { desktopInstallAnchor } from '../profiles/resolution/installation.ts'
import { check, hasSegment } from './checks.ts'
import { checkDiagnosticsWorker } from './diagnostics-worker.ts'
import { checkFileLocks, checkRipgrep } from './native-files.ts'
import { checkProfileResolution } from './profile-resolution.ts'
import { checkSessionMigration } from './session-migration.ts'

const anchor = desktopInstallAnchor()
check(hasSegment(anchor, APPLICATION_ARCHIVE), `did not start from the application archive: ${anchor}`)

await checkRipgrep()
await checkFileLocks(anchor)
await checkProfileResolution(anchor)
await checkSessionMigration()
await checkDiagnosticsWorker()

process.stdout.write(PACKAGED_RUNTIME_MARKER)
