// A sign-in gate over the whole window. The product does not mount it: it signs in natively, before the Host starts.
import { useSyncExternalStore } from 'react'
import { DesktopBrandMark, DesktopBrandName } from '../brand/marks.tsx'
import { activeUserProvider, subscribeUser, userSnapshot } from './identity.ts'

export function DesktopUserGate() {
  const { state } = useSyncExternalStore(subscribeUser, userSnapshot)
  if (state === 'unregistered' || state === 'authenticated') return null
  return (
    <div className="tovuDesktopUserGate" data-state={state} role="alertdialog" aria-label="登录">
      <div className="tovuDesktopUserGate__brand" aria-hidden="true">
        <DesktopBrandMark size={44} />
        <DesktopBrandName />
      </div>
      {state === 'loading' ? (
        <>
          <span className="tovuDesktopUserGate__spinner" />
          <span>正在验证登录状态…</span>
        </>
      ) : (
        <div className="tovuDesktopUserGate__login">{activeUserProvider()?.renderLogin()}</div>
      )}
    </div>
  )
}
