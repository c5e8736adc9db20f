/*
 * Checks that `nativeMenuLocale` takes the first match in the user's order, and that Traditional
 * Chinese is not one.
 */
import { expect, test } from 'vitest'
import { nativeMenuLocale } from './menu-texts.ts'

// The last row has no match at all and falls back to 'en'.
test.for([
  ['zh-Hans-CN en-CN', 'zh-CN'],
  ['fr zh_CN en', 'zh-CN'],
  ['zh-Hant-TW zh-TW en-US', 'en'],
  ['fr-FR en-US zh-Hans', 'en'],
  ['fr-FR', 'en'],
] as const)('takes the first Simplified Chinese or English of %s', ([languages, locale]) => {
  expect(nativeMenuLocale(languages.split(' '))).toBe(locale)
})
