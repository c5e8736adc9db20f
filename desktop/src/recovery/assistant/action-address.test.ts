/*
 * Checks the address parser from both sides: what the page's own writer produces must come back
 * unchanged, and any of the malformed addresses listed must yield no action.
 */
import { expect, test } from 'vitest'
import { pageAnswerAddress } from '../../contracts/page-answer.ts'
import { type DesktopStartupRecoveryAction, RECOVERY_SCHEME } from '../../contracts/recovery.ts'
import { parseDesktopStartupRecoveryAction as parse } from './action-address.ts'

// The name and the path hold spaces, `+`, `&`, `#` and non-ASCII text, which would be damaged by a
// missing or doubled encoding step. The outer spaces of the path must survive as well, since
// trimming happens later.
test.each<DesktopStartupRecoveryAction>([
  { action: 'restart' },
  { action: 'preview-uninstall', id: 'opaque-id_0001' },
  { action: 'open-checkpoint', id: 'slot-2' },
  { action: 'switch-profile', id: 'token-123', name: '我的 work+1&2' },
  { action: 'apply-data-directory', path: ' C:\\数据 #1 ' },
])('reads back what the page writes for $action', (action) => {
  expect(parse(pageAnswerAddress(RECOVERY_SCHEME, action))).toEqual(action)
})

test('ignores every other address', () => {
  // The ids of 7 and 161 characters lie just outside the accepted range of 8 to 160.
  const ignored = [
    'format-disk',
    'Restart',
    'restart/',
    'restart#x',
    'restart:80',
    'user:secret@restart',
    'restart?id=opaque-id_0001',
    'factory-reset?path=%2F',
    'preview-uninstall',
    'preview-uninstall?id=1234567',
    `preview-uninstall?id=${'x'.repeat(161)}`,
    'preview-uninstall?id=12345678&id=12345678',
    'preview-uninstall?id=12345678&force=1',
    'preview-checkpoint?id=slot-4',
    'switch-profile?id=12345678',
    'switch-profile?id=12345678&id=12345678',
    'switch-profile?id=12345678&name=..%2Fx',
    'switch-profile?id=12345678&name=a%0Ab',
    'apply-data-directory?path=+',
    'apply-data-directory?path=a%00',
    `apply-data-directory?path=${'x'.repeat(32_769)}`,
  ].map((rest) => `tovu-recovery://${rest}`)
  expect([...ignored, 'restart', 'https://restart'].filter(parse)).toEqual([])
})
