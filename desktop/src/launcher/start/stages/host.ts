/*
 * Gathers what the earlier stages produced into one `DesktopHostStart` and boots the Host with it,
 * either isolated or inside this process. Both ways share the same options, certificate
 * preparation and failure handler. A failure reported by the Host is logged, shown to the user and
 * handed on through `lost`, which the caller can race against the window's own startup. The
 * certificate's private key is sealed with Electron's `safeStorage`, where that offers real
 * encryption.
 */
import { safeStorage } from 'electron'
import { DESKTOP_PRODUCT_NAME } from '../../../base/identity.ts'
import { desktopHostLogDirectory } from '../../../diagnostics/logs/file-names.ts'
import type { DesktopLanHttpsPrivateKeyProtector } from '../../../host/lan/certificate-types.ts'
import { hostCertificatePreparer } from '../../../host/lan/prepare-certificate.ts'
import type { DesktopHostOptions, DesktopHostStart } from '../../../host/options.ts'
import { startIsolatedDesktopHost } from '../../../host/process/supervisor.ts'
import { createRendererToken } from '../../../host/web/browser-access.ts'
import { desktopPluginStatePath } from '../../../profiles/plugins/disabled-state.ts'
import { withDesktopTovuHome } from '../../environment/launch-environment.ts'
import type { Start } from '../begin.ts'
import type { Composed } from './composition.ts'
import type { Profile } from './profile.ts'
import type { Launch } from './readiness.ts'
import type { Account } from './sign-in.ts'

export interface BootedHost {
  /** Resolves if the Host ends of its own accord. */
  readonly lost: Promise<Error>
}

export async function bootHost(
  start: Start,
  launch: Launch,
  profile: Profile,
  composed: Composed,
  account: Account,
): Promise<BootedHost> {
  const { runtime, logger } = start
  // Resolved with the error, not rejected, so a Host that ends before anybody listens does not
  // raise an unhandled rejection.
  const lost = Promise.withResolvers<Error>()
  const hostStart: DesktopHostStart = {
    host: hostOptions(start, launch, profile, composed, account),
    runtime,
    rendererToken: createRendererToken(),
    prepareCertificate: hostCertificatePreparer({
      userDataDir: start.profileStateDir,
      addresses: composed.prepared.lanAddresses,
      protector: desktopLanHttpsPrivateKeyProtector,
      logger,
    }),
    bindHost: (host) => start.generation.bindHost(host),
    requestQuit: start.exit.ensureQuit,
    // A promise settles once: a second failure is logged and notified again, but `lost` keeps the
    // first.
    onFailure(failure) {
      logger.error(failure.message)
      runtime.notifyFailure({ title: DESKTOP_PRODUCT_NAME, body: failure.message })
      lost.resolve(failure)
    },
  }

  start.progress.enter('host-boot')
  // The isolated Host gets no log sink and neither of the two release functions; only the one in
  // this process is handed them.
  if (start.isolatedHost) await startIsolatedDesktopHost(hostStart)
  else {
    // Imported on demand, so this stage does not load the in-process Host for a start that
    // isolates it.
    const { startInProcessDesktopHost } = await import('../../../host/in-process.ts')
    await startInProcessDesktopHost(hostStart, {
      logSink: start.logSink,
      releasePnpmRuntime: launch.releasePnpmRuntime,
      releaseTovuRuntime: composed.releaseTovuRuntime,
    })
  }
  return { lost: lost.promise }
}

function hostOptions(
  start: Start,
  launch: Launch,
  profile: Profile,
  composed: Composed,
  account: Account,
): DesktopHostOptions {
  const { homeDir, profileName: activeProfileName, profileDir: activeProfileDir } = profile
  // Takes `pnpmBinDir` out, so that the spread into `desktopPnpmBootstrap` below carries the
  // remaining commands without it.
  const { pnpmBinDir: _, ...commands } = launch.commands
  // The launch environment was captured before `TOVU_HOME` was set, so the chosen home has to be
  // added to it here. Switching users needs both a sign-in window and an isolated Host; either one
  // alone leaves it off.
  return {
    prepared: composed.prepared,
    profilePreferences: composed.preferences,
    homeDir,
    activeProfileName,
    pluginManagementStatePath: desktopPluginStatePath(start.profileStateDir),
    selectionStatePath: profile.selection.statePath,
    marketUserDataDir: start.profileStateDir,
    releaseUserDataLocations: profile.releaseLocations,
    desktopLaunchEnvironment: withDesktopTovuHome(launch.environment, homeDir),
    desktopPnpmBootstrap: { ...commands, activeProfileName, activeProfileDir, homeDir },
    logDirectory: desktopHostLogDirectory(start.userDataDir),
    userDataDirectory: start.userDataDir,
    canSwitchUser: account.window !== undefined && start.isolatedHost,
  }
}

function desktopLanHttpsPrivateKeyProtector(): DesktopLanHttpsPrivateKeyProtector {
  // Without a keyring Linux falls back to plain text, which is not enough for a certificate authority's key.
  const isPlainText = () =>
    process.platform === 'linux' &&
    ['basic_text', 'unknown'].includes(safeStorage.getSelectedStorageBackend())
  // The storage is asked at each call and not once at creation, because Electron's answer depends
  // on the application being ready.
  return {
    available: () => safeStorage.isEncryptionAvailable() && !isPlainText(),
    // `encryptString` takes text, so the bytes are decoded as UTF-8 first. The plaintext must
    // therefore be valid UTF-8; other byte sequences would not come back unchanged from `open`.
    seal: (plaintext) => safeStorage.encryptString(Buffer.from(plaintext).toString()),
    // `decryptString` wants a Buffer, hence the inner conversion; the outer one turns the text
    // back into UTF-8 bytes. It throws when the sealed data cannot be decrypted.
    open: (sealed) => Buffer.from(safeStorage.decryptString(Buffer.from(sealed))),
  }
}
