/*
 * Checks that one bad part costs a tool result only that part, with text and failure flag kept.
 */
import { expect, test } from 'vitest'
import { generatedImageModel } from './model.ts'

const valid = { attachmentId: 'a', mediaType: 'image/png', bytes: 1, width: 2, height: 3 }

test('keeps the sound parts of a result and drops each malformed one on its own', () => {
  // Each entry spoils one field of `valid`. The seventh, `extra`, spoils nothing: its image
  // survives, but without the unknown field.
  const malformed = [
    { attachmentId: '' },
    { mediaType: 'image/tiff' },
    { bytes: 0 },
    { width: '2' },
    { name: null },
    { originalDimensions: { width: 1 } },
  ]
  const images = [...malformed, { extra: true }].map((fields) => ({
    type: 'image',
    attachment: { ...valid, ...fields },
  }))
  const content = [
    { type: 'text', text: 'one' },
    null,
    ...images,
    { type: 'text', text: '' },
    { type: 'text', text: 'two' },
  ]
  expect(generatedImageModel({ kind: 'result', name: 'generate_image', content, isError: true })).toEqual({
    images: [valid],
    text: 'one\ntwo',
    failed: true,
  })
})
