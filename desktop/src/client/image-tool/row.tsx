/*
 * Draws the result of an image generation call as a gallery with its text below. The row reduces
 * the block to a model and gives each image to a thumb, which loads its own address and tracks
 * loading, success or failure. A click passes the loaded address up to the row, which holds the
 * one open preview, so the preview needs no second load.
 */
import type { ImageAttachmentRef } from '@tarnel-ai/tovu-api-remotes/client'
import type { ImageLoader, ToolViewProps } from '@tarnel-ai/tovu-client-ui-conversation/client'
import { useEffect, useMemo, useState } from 'react'
import { errorMessage } from '../../contracts/errors.ts'
import { generatedImageModel } from './model.ts'
import type { DesktopImageToolLocaleKey } from './texts.ts'

interface Texts {
  t(key: DesktopImageToolLocaleKey): string
}

interface Preview {
  readonly address: string
  readonly name?: string
}

export function GeneratedImageRow({ block, loadImage, t }: ToolViewProps & Texts) {
  // Memoised for more than speed: a new model means new image objects, and the thumbs' effects
  // depend on those. Without it, merely opening the preview would make each thumb load again.
  const { images, text, failed } = useMemo(() => generatedImageModel(block), [block])
  const [preview, setPreview] = useState<Preview>()
  // Covers the running call, whose model is empty. It stands after the hooks because React needs
  // them to run in the same order on each render.
  if (images.length === 0 && text === undefined) return null
  return (
    <div className="tovuDesktopImageRow" data-state={failed ? 'error' : 'ready'}>
      {images.length > 0 && (
        <ul className="tovuDesktopImageRowGallery">
          {images.map((image, position) => (
            <GeneratedImageThumb
              key={`${image.attachmentId}:${position}`}
              image={image}
              loadImage={loadImage}
              t={t}
              onOpen={(address) => setPreview({ address, name: image.name })}
            />
          ))}
        </ul>
      )}
      {text !== undefined && (
        <div className="tovuDesktopImageRowText" data-error={failed || undefined}>
          {text}
        </div>
      )}
      {preview && <GeneratedImagePreview {...preview} t={t} onClose={() => setPreview(undefined)} />}
    </div>
  )
}

type Read = { state: 'loading' } | { state: 'ready'; address: string } | { state: 'error'; message: string }

interface ThumbProps extends Texts {
  image: ImageAttachmentRef
  loadImage: ImageLoader
  onOpen(address: string): void
}

function GeneratedImageThumb({ image, loadImage, t, onOpen }: ThumbProps) {
  const [retries, setRetries] = useState(0)
  // A cached address, where the loader offers `peek`, shows the image on the first render without
  // a flash of the loading text.
  const [read, setRead] = useState<Read>(() => {
    const address = loadImage.peek?.(image)
    return address ? { state: 'ready', address } : { state: 'loading' }
  })

  // Read even after a cache hit: the loader may have released that address since.
  useEffect(() => {
    // Each run of the effect has its own flag. Once the image changes, a retry starts or the thumb
    // unmounts, the clean-up lowers it and a late answer is ignored instead of overwriting newer
    // state.
    let current = true
    loadImage(image).then(
      (address) => current && setRead({ state: 'ready', address }),
      (cause) => current && setRead({ state: 'error', message: errorMessage(cause) }),
    )
    return () => {
      current = false
    }
  }, [image, loadImage, retries])

  // The counter is a dependency of the effect, so raising it from 0 to 1 is what starts the new
  // load. The state is reset by hand, or the old error would stay up meanwhile.
  function retry() {
    setRead({ state: 'loading' })
    setRetries(retries + 1)
  }

  const name = image.name ?? t('title')
  const label = `${t('open')}: ${name}`
  return (
    <li className="tovuDesktopImageRowThumb" data-state={read.state}>
      {read.state === 'loading' && <span className="tovuDesktopImageRowFailure">{t('loading')}</span>}
      {read.state === 'ready' && (
        <button
          type="button"
          className="tovuDesktopImageRowOpen"
          aria-label={label}
          title={label}
          onClick={() => onOpen(read.address)}
        >
          <img
            className="tovuDesktopImageRowImage"
            src={read.address}
            alt={name}
            width={image.width}
            height={image.height}
            draggable={false}
          />
        </button>
      )}
      {read.state === 'error' && (
        <>
          <span className="tovuDesktopImageRowFailure" title={read.message}>
            {t('loadFailed')}
          </span>
          <button type="button" className="tovuDesktopImageRowAction" onClick={retry}>
            {t('retry')}
          </button>
        </>
      )}
    </li>
  )
}

/**
 * Escape is heard on the window, so it closes the preview wherever the focus is. A click closes it
 * only on the backdrop itself, since clicks that bubble up from the image have another target.
 */
function GeneratedImagePreview({ address, name, t, onClose }: Preview & Texts & { onClose(): void }) {
  useEffect(() => {
    const closeOnEscape = (event: KeyboardEvent) => event.key === 'Escape' && onClose()
    window.addEventListener('keydown', closeOnEscape)
    return () => window.removeEventListener('keydown', closeOnEscape)
  }, [onClose])

  const label = name ?? t('title')
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard has Escape and the close button
    <div
      className="tovuDesktopImageRowPreview"
      role="dialog"
      aria-modal
      aria-label={label}
      onClick={(event) => event.target === event.currentTarget && onClose()}
    >
      <img className="tovuDesktopImageRowPreviewImage" src={address} alt={label} />
      <button type="button" className="tovuDesktopImageRowPreviewClose" onClick={onClose}>
        {t('close')}
      </button>
    </div>
  )
}
