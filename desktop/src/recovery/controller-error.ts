import { maskSecrets } from '../base/mask-secrets.ts'
import { errorDetail } from '../contracts/errors.ts'
import type { DesktopStartupRecoveryOperationStage } from '../contracts/recovery.ts'

const MAX_DETAIL_LENGTH = 24_000

const MESSAGES = {
  'generation-changed': 'This Desktop recovery generation is no longer active.',
  'immutable-target': 'This Desktop bundle cannot be uninstalled.',
  'invalid-target': 'The Desktop recovery target is no longer available.',
  'operation-failed': 'Unable to apply the Desktop recovery operation.',
  'operation-in-progress': 'Another Desktop recovery operation is already running.',
  'preview-expired': 'The Desktop recovery confirmation expired or was already used.',
  'state-unavailable': 'Desktop recovery state is unavailable.',
}

export type DesktopStartupRecoveryControllerErrorCode = keyof typeof MESSAGES

interface FailureDetails {
  readonly operationStage?: DesktopStartupRecoveryOperationStage
  /** Technical text for the user to pass on, already masked. */
  readonly diagnosticDetail?: string
  /** Plugins that must be removed before the one that the user chose. */
  readonly removeFirst?: readonly string[]
}

/** Its message is fixed text that is safe to show. Callers decide by `code` and `operationStage`. */
export class DesktopStartupRecoveryControllerError extends Error implements FailureDetails {
  override readonly name = 'DesktopStartupRecoveryControllerError'
  readonly code: DesktopStartupRecoveryControllerErrorCode
  readonly operationStage?: DesktopStartupRecoveryOperationStage
  readonly diagnosticDetail?: string
  readonly removeFirst?: readonly string[]

  constructor(
    code: DesktopStartupRecoveryControllerErrorCode,
    message = MESSAGES[code],
    { operationStage, diagnosticDetail, removeFirst }: FailureDetails = {},
  ) {
    super(message)
    this.code = code
    this.operationStage = operationStage
    this.diagnosticDetail = diagnosticDetail
    this.removeFirst = removeFirst
  }
}

/** Keeps technical text short enough to travel in a page's address. */
export function truncateDetail(text: string): string {
  return text.length > MAX_DETAIL_LENGTH ? `${text.slice(0, MAX_DETAIL_LENGTH)}\n… output truncated` : text
}

export function safeReadError(cause: unknown): DesktopStartupRecoveryControllerError {
  if (cause instanceof DesktopStartupRecoveryControllerError) return cause
  return new DesktopStartupRecoveryControllerError('state-unavailable')
}

export function safeMutationError(
  cause: unknown,
  operationStage: DesktopStartupRecoveryOperationStage,
): DesktopStartupRecoveryControllerError {
  if (cause instanceof DesktopStartupRecoveryControllerError) {
    if (cause.operationStage) return cause
    const { code, message, diagnosticDetail } = cause
    return new DesktopStartupRecoveryControllerError(code, message, { operationStage, diagnosticDetail })
  }
  return new DesktopStartupRecoveryControllerError('operation-failed', undefined, {
    operationStage,
    // Masked first: a secret that the cut runs through might no longer be recognised.
    diagnosticDetail: truncateDetail(maskSecrets(errorDetail(cause))),
  })
}
