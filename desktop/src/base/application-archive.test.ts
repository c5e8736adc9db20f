/*
 * Checks on POSIX and Windows spellings which paths are mapped to the unpacked twin and which
 * merely touch an archive.
 */
import { expect, test } from 'vitest'
import { isArchivePath, isInsideArchive, unpackedArchivePath } from './application-archive.ts'

// Only the first `app.asar` folder changes; a later one belongs to the path inside.
test.each([
  [
    '/Resources/app.asar/node_modules/rg/app.asar/x',
    '/Resources/app.asar.unpacked/node_modules/rg/app.asar/x',
  ],
  ['C:\\resources\\app.asar\\package.json', 'C:\\resources\\app.asar.unpacked\\package.json'],
])('maps %s to the unpacked twin', (path, twin) => {
  expect([isInsideArchive(path), unpackedArchivePath(path)]).toEqual([true, twin])
})

// The mapping needs the same separator on both sides and exact case; isArchivePath needs neither.
test.each([
  ['/resources/app.asar', true],
  ['C:\\resources\\app.asar/x', true],
  ['/resources/APP.ASAR/x', true],
  ['/resources/app.asar.unpacked/x', true],
  ['/resources/my-app.asar/x', false],
  ['/resources/app.asar.old/x', false],
])('leaves %s as it is (touches an archive: %s)', (path, touches) => {
  expect([isInsideArchive(path), unpackedArchivePath(path), isArchivePath(path)]).toEqual([
    false,
    path,
    touches,
  ])
})
