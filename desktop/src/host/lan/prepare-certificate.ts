import { logFailure } from '../../base/error-log.ts'
import type { DesktopLogger } from '../../contracts/logging.ts'
import {
  DesktopLanHttpsCertificateError,
  type DesktopLanHttpsCertificateResult,
  type DesktopLanHttpsPrivateKeyProtector,
} from './certificate-types.ts'

export interface HostCertificateSources {
  readonly userDataDir: string
  readonly addresses: readonly string[]
  protector(): DesktopLanHttpsPrivateKeyProtector
  readonly logger: Pick<DesktopLogger, 'error'>
}

/** The main process's answer when a Host switches its LAN edge on. It never rejects. */
export function hostCertificatePreparer({
  userDataDir,
  addresses,
  protector,
  logger,
}: HostCertificateSources): () => Promise<DesktopLanHttpsCertificateResult> {
  return async () => {
    if (addresses.length === 0) return { failureCode: 'no-address' }
    try {
      // Most starts never need a certificate, and should not pay for loading the X.509 library.
      const { createLanHttpsCertificate } = await import('./authority/certificate.ts')
      return { certificate: await createLanHttpsCertificate(userDataDir, addresses, protector()) }
    } catch (cause) {
      logFailure(logger, 'LAN HTTPS certificate setup is unavailable')(cause)
      return {
        failureCode: cause instanceof DesktopLanHttpsCertificateError ? cause.code : 'certificate-state',
      }
    }
  }
}
