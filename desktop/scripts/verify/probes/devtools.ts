// The least of the DevTools protocol: one expression, evaluated in one page.
import { errorMessage } from '../../../src/contracts/errors.ts'
import { isRecord } from '../../../src/contracts/records.ts'

/** How the page's side of a probe finds the account avatar. */
export interface AvatarSelectors {
  readonly avatarClass: string
  readonly railClass: string
}

const SELECTORS: AvatarSelectors = { avatarClass: 'ant-avatar', railClass: 'tovuDesktopRail' }
const REQUEST_ID = 1

/**
 * Runs a probe in the page whose WebSocket address is the command's argument, prints the answer and ends the
 * command. The probe travels as text, so it may use nothing from outside its own body.
 */
export function runProbe(
  label: string,
  deadlineMs: number,
  probe: (selectors: AvatarSelectors) => object,
): void {
  const socket = new WebSocket(process.argv[2] ?? '')
  setTimeout(() => finish(process.stderr, 'TIMEOUT'), deadlineMs)
  const expression = `JSON.stringify((${probe})(${JSON.stringify(SELECTORS)}))`

  socket.onopen = () => {
    const params = { expression, returnByValue: true }
    socket.send(JSON.stringify({ id: REQUEST_ID, method: 'Runtime.evaluate', params }))
  }
  socket.onerror = (event) =>
    finish(process.stderr, `WS ${('message' in event && event.message) || 'connection failed'}`)
  socket.onmessage = ({ data }) => {
    try {
      const frame: unknown = JSON.parse(data)
      if (isRecord(frame) && frame.id === REQUEST_ID)
        finish(process.stdout, `${label} ${returnedText(frame)}`)
    } catch (cause) {
      finish(process.stderr, `ERR: ${errorMessage(cause)}`)
    }
  }
}

function returnedText({ error, result }: Record<string, unknown>): string {
  if (isRecord(error)) throw new Error(String(error.message))
  const { value, description } = isRecord(result) && isRecord(result.result) ? result.result : {}
  if (typeof value === 'string') return value
  // An expression that threw is answered like any other, with the exception in place of a value.
  throw new Error(typeof description === 'string' ? description : 'the page returned no text')
}

/** Exits without a closing handshake, which a page that hangs would never answer. */
function finish(stream: NodeJS.WriteStream, line: string): void {
  stream.write(`${line}\n`, () => process.exit(stream === process.stdout ? 0 : 1))
}
