/*
 * Serves generated PNG pictures over loopback HTTP in the JSON shape of an image model's answer. A
 * request first passes the token and key check, then the method and path check; its raw body is
 * then hashed into a tint, drawn pixel by pixel, packed as a PNG and returned in base64. The
 * picture depends on the body alone, so equal bodies give equal pictures.
 */
import { createHash, randomBytes } from 'node:crypto'
import { crc32, deflateSync } from 'node:zlib'
import { type LocalService, startLocalService } from './local-service.ts'

export interface ImageRelay extends LocalService {
  /** The service root, whose path holds an access token made for this run. */
  readonly root: string
}

/** Answers every `generateContent` request with a small landscape whose colours follow the prompt. */
export async function startImageRelay(): Promise<ImageRelay> {
  const rootPath = `/${randomBytes(20).toString('hex')}/v1beta`
  const service = await startLocalService(({ method, path, headers, body }) => {
    if (!path.startsWith(`${rootPath}/`) || !headers['x-goog-api-key']) {
      return { status: 403, json: { error: { message: 'unknown access token or missing key' } } }
    }
    // Undefined leaves the answer to the service, which sends 404.
    if (method !== 'POST' || !/\/models\/[^/]+:generateContent$/.test(path)) return undefined
    const inlineData = { mimeType: 'image/png', data: landscape(body).toString('base64') }
    return {
      json: { candidates: [{ content: { role: 'model', parts: [{ inlineData }] }, finishReason: 'STOP' }] },
    }
  })
  return { ...service, root: service.origin + rootPath }
}

function landscape(seed: Buffer): Buffer {
  // The first hash byte, 0 to 255, becomes a tint from 0 to 63.75. A byte of 200 gives 50, so the
  // top row of the sky is 225, 130, 160.
  const tint = createHash('sha256').update(seed).digest().readUInt8(0) / 4
  return png(480, 320, (x, y) => {
    // Rows count downwards and the first match wins, so the tests go from the nearest hill back to
    // the sky.
    if (y > 250 + 18 * Math.sin(x / 70 + 2)) return [38, 52 + tint / 3, 84]
    if (y > 210 + 26 * Math.sin(x / 55 + tint)) return [86, 84 + tint / 2, 128]
    if (Math.hypot(x - 320, y - 130) < 46) return [255, 238, 196]
    return [250 - tint / 2, 130 + y / 3, 110 + tint + y / 6]
  })
}

function png(width: number, height: number, colourAt: (x: number, y: number) => number[]): Buffer {
  // Buffer.from keeps the low eight bits of each number, so 480 becomes 0, 0, 1, 224.
  const uint32 = (value: number) => Buffer.from([value >>> 24, value >>> 16, value >>> 8, value])
  const chunk = (type: string, data: Buffer) => {
    // The checksum covers the type and the data but not the length, hence the joined buffer.
    const named = Buffer.concat([Buffer.from(type), data])
    return Buffer.concat([uint32(data.length), named, uint32(crc32(named))])
  }
  // Each row opens with its filter type, none.
  const row = (y: number) =>
    Buffer.from([0, ...Array.from({ length: width }, (_, x) => colourAt(x, y)).flat()])
  const eightBitRgb = Buffer.from([8, 2, 0, 0, 0])
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', Buffer.concat([uint32(width), uint32(height), eightBitRgb])),
    chunk('IDAT', deflateSync(Buffer.concat(Array.from({ length: height }, (_, y) => row(y))))),
    chunk('IEND', Buffer.alloc(0)),
  ])
}
