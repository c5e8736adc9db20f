/** The characters among which the first tag is looked for. */
const BEGINNING = 4096

const BEFORE_FIRST_TAG = /^(?:\s|<!--.*?-->|<\?.*?\?>)*/s
/** `<html>` may be left out. No other text that a service answers with begins like one of these. */
const FIRST_TAG = /^<(?:!doctype\s+html|html|head|title|meta|script|style|body)[\s>]/i

/** Whether a hotel's network or a proxy has answered in place of the service, which it does with status 200. */
export async function isWebPage(response: Response): Promise<boolean> {
  const text = await beginningOf(response)
  return FIRST_TAG.test(text.replace(BEFORE_FIRST_TAG, ''))
}

/** Whatever came before the answer broke off, the request was given up, or a text began that is no tag. */
async function beginningOf({ body }: Response): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  try {
    for await (const chunk of body ?? []) {
      text += decoder.decode(chunk, { stream: true })
      if (text.length >= BEGINNING || /^\s*[^\s<]/.test(text)) break
    }
  } catch {}
  return text.slice(0, BEGINNING)
}
