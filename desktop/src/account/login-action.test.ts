import { expect, test } from 'vitest'
import { userLoginActionUrl } from '../contracts/user-login.ts'
import { parseUserLoginAction } from './login-action.ts'

test.for([' a+b &=%#? ', '密码', 'x'.repeat(1024)])(
  'receives exactly what the page submits (%#)',
  (password) => {
    const credentials = { username: ' ', password }
    expect(parseUserLoginAction(userLoginActionUrl(credentials))).toEqual({
      action: 'submit',
      ...credentials,
    })
  },
)

test.for([
  'submit?password=p&username=u',
  'submit?username=u&password=p&password=q',
  'submit?username=u&password=',
  'submit?username=u%0A&password=p',
  `submit?username=u&password=${'密'.repeat(342)}`,
  'submit/?username=u&password=p',
  'SUBMIT?username=u&password=p',
])('takes a malformed address for no action (%#)', (address) => {
  expect(parseUserLoginAction(`tovu-user-login://${address}`)).toBeUndefined()
})
