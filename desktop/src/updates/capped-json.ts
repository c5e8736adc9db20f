/** Fails on invalid UTF-8 or JSON, and cancels the stream at the first chunk that passes the cap. */
export async function readCappedJson(stream: AsyncIterable<Uint8Array>, maxBytes: number): Promise<unknown> {
  const decoder = new TextDecoder('utf-8', { fatal: true })
  let text = ''
  let length = 0
  for await (const chunk of stream) {
    length += chunk.length
    if (length > maxBytes) throw new RangeError(`The document exceeds ${maxBytes} bytes.`)
    text += decoder.decode(chunk, { stream: true })
  }
  return JSON.parse(text + decoder.decode())
}
