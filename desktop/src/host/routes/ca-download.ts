/*
 * Serves the LAN edge's CA certificate as a file to save, or explains with a 405 or 503 why it
 * cannot.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { answerBare, privateHeaders } from '../../plugin-kit/http/answers.ts'

/**
 * A 503 can turn into a 200 once a certificate has been obtained, so no cache may keep a refusal.
 */
const NO_STORE = { 'cache-control': 'no-store' }

/** Public on purpose: a LAN browser needs the certificate before it can trust anything else. */
export function handleCaDownloadRequest(
  request: IncomingMessage,
  response: ServerResponse,
  caCertificate: string | null,
): void {
  if (request.method !== 'GET' && request.method !== 'HEAD') {
    answerBare(response, 405, 'method not allowed', { allow: 'GET, HEAD', ...NO_STORE })
  } else if (caCertificate === null) {
    answerBare(response, 503, 'LAN HTTPS certificate unavailable', NO_STORE)
  } else {
    // The length is counted in bytes, as HTTP requires, not in string characters.
    answerBare(response, 200, caCertificate, {
      ...privateHeaders('application/x-x509-ca-cert'),
      'content-disposition': 'attachment; filename="tovu-desktop-local-ca.crt"',
      'content-length': Buffer.byteLength(caCertificate),
    })
  }
}
