/*
 * Shows the page's current notice as a toast in the top right corner. RecoveryNoticeSurface sets
 * up Base UI's provider, and Notices is a component of its own inside it because the toast manager
 * is reached through that provider. The notice comes in as a prop, an effect hands it to the
 * manager, and what is drawn comes from the manager's list, so a toast can run out or be closed
 * while the prop stays the same.
 */
import { Toast } from '@base-ui/react/toast'
import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react'
import { useEffect } from 'react'
import type { RecoveryNotice } from '../../contracts/recovery.ts'
import { classNames } from './kit/class-names.ts'

/** Always the same, so that a newer notice replaces the one on screen. */
const NOTICE_ID = 'tovu-recovery-notice'
const NOTICE_DURATION_MS = 8000

/**
 * Notices looks up the icon and the colours here by tone, so a new tone in the contract needs an
 * entry too.
 */
const TONES = {
  info: { Icon: Info, colours: 'border-sky-500/40 bg-sky-50 text-sky-900 dark:bg-sky-950 dark:text-sky-100' },
  success: {
    Icon: CircleCheck,
    colours: 'border-emerald-500/40 bg-emerald-50 text-emerald-900 dark:bg-emerald-950 dark:text-emerald-100',
  },
  warning: {
    Icon: TriangleAlert,
    colours: 'border-amber-500/40 bg-amber-50 text-amber-900 dark:bg-amber-950 dark:text-amber-100',
  },
  error: {
    Icon: CircleAlert,
    colours: 'border-red-500/40 bg-red-50 text-red-900 dark:bg-red-950 dark:text-red-100',
  },
}

export function RecoveryNoticeSurface({ notice }: { readonly notice?: RecoveryNotice }) {
  return (
    <Toast.Provider timeout={NOTICE_DURATION_MS}>
      <Toast.Portal>
        <Toast.Viewport className="fixed top-13 right-6 z-3000 w-89 max-w-[calc(100vw-3rem)]">
          <Notices notice={notice} />
        </Toast.Viewport>
      </Toast.Portal>
    </Toast.Provider>
  )
}

function Notices({ notice }: { readonly notice?: RecoveryNotice }) {
  const { toasts, add } = Toast.useToastManager<Pick<RecoveryNotice, 'tone'>>()
  const { tone, title, body } = notice ?? {}
  // Depends on the notice's fields and not on the object, so a parent that renders again with an
  // equal notice in a new object does not add it again. Without a tone there is no notice: nothing
  // is added, and a toast already on screen is left to run out.
  useEffect(() => {
    if (tone) add({ id: NOTICE_ID, type: tone, title, description: body, data: { tone } })
  }, [add, tone, title, body])

  return toasts.map((toast) => {
    // A toast's data is optional, so one without a tone takes the info look.
    const { Icon, colours } = TONES[toast.data?.tone ?? 'info']
    return (
      <Toast.Root
        key={toast.id}
        toast={toast}
        swipeDirection={[]}
        className={classNames(
          'flex items-start gap-2.5 rounded-lg border p-3.5 text-sm shadow-lg transition duration-200',
          'data-ending-style:opacity-0 data-starting-style:-translate-y-2 data-starting-style:opacity-0',
          colours,
        )}
      >
        <Icon aria-hidden="true" className="mt-0.5 size-4 shrink-0" />
        <div className="min-w-0 flex-1">
          <Toast.Title className="font-medium" />
          <Toast.Description className="mt-0.5 wrap-anywhere whitespace-pre-line opacity-85" />
        </div>
        <Toast.Close
          aria-label={document.documentElement.lang.startsWith('zh') ? '关闭' : 'Close'}
          className="rounded-sm p-0.5 opacity-70 hover:opacity-100 focus-visible:outline-2"
        >
          <X aria-hidden="true" className="size-4" />
        </Toast.Close>
      </Toast.Root>
    )
  })
}
