/*
 * Runs the icon generators in temporary checkouts and looks at the pixels and bytes they leave.
 * The helpers build small pictures and marks in known colours, and read results back as levels or
 * as the frames of an .ico file, so the expected values follow from geometry. Refusals are tested
 * by comparing digests of the checkout before and after a run. The last group also calls the
 * derivations and the frame encoder directly.
 */
import { join } from 'node:path'
import sharp from 'sharp'
import { describe, expect, test } from 'vitest'
import { sha256 } from '../../src/base/sha256.ts'
import { temporaryFolder } from '../../testing/files.ts'
import { rebrandCheckout } from '../../testing/rebrand-checkout.ts'
import { generateMacAppIcon } from './generate-mac-app-icon.ts'
import { generateWindowsAppIcon, WINDOWS_APP_ICON_SIZES } from './generate-windows-app-icon.ts'
import { normalizeAppIconSource } from './icons/app-icon.ts'
import { encodeDibFrame } from './icons/ico.ts'

const CONTRACT = 'metadata/branding.json'
const CLIENT_MARK = 'desktop/src/client/brand/mark.png'

/** Resampling and colour conversion round differently from one processor to another. */
const near = (...levels: number[]) => levels.map((level) => expect.closeTo(level, -0.7))
/**
 * The precision of -0.7 allows a difference below 10^0.7 / 2, about 2.5 levels: 202 still passes
 * for 200, and 203 does not.
 */
const BLUE = near(20, 80, 200, 255)
const BLACK = near(0, 0, 0, 255)
const MARKER_GREEN = near(0x7b, 0xe2, 0xa2, 255)

const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#1450C8' } }).png()
const svg = (content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="50" height="50">${content}</svg>\n`
const disc = (color: string) => `<circle cx="25" cy="25" r="12" fill="${color}"/>`

async function pixel(png: Buffer, left: number, top: number): Promise<number[]> {
  const image = sharp(png, { ignoreIcc: true }).extract({ left, top, width: 1, height: 1 })
  return [...(await image.raw().toBuffer())]
}

function icoPayloads(ico: Buffer): Buffer[] {
  // The first payload follows the directory: 6 bytes of header and 16 for each of the 16 sizes
  // make 262.
  let end = 262
  const payloads = WINDOWS_APP_ICON_SIZES.map((size, index) => {
    const entry = ico.subarray(6 + 16 * index)
    // A directory byte cannot hold 256, so that edge is stored as 0.
    expect([...entry.subarray(0, 8)]).toEqual([size % 256, size % 256, 0, 0, 1, 0, 32, 0])
    expect(entry.readUInt32LE(12)).toBe(end)
    end += entry.readUInt32LE(8)
    return ico.subarray(entry.readUInt32LE(12), end)
  })
  expect(end).toBe(ico.length)
  return payloads
}

/** The samples of every picture in a file, weighted by alpha: the colour of a transparent pixel is arbitrary. */
async function visibleSamples(name: string, file: Buffer): Promise<Uint8Array> {
  // A payload that starts with 40 is a bitmap header, whose field at byte 20 gives the length of
  // the samples behind it.
  const pictures = (name.endsWith('.ico') ? icoPayloads(file) : [file]).map((picture) =>
    picture.readUInt32LE(0) === 40
      ? picture.subarray(40, 40 + picture.readUInt32LE(20))
      : sharp(picture, { ignoreIcc: true }).raw().toBuffer(),
  )
  const samples = Buffer.concat(await Promise.all(pictures))
  // Needs four samples a pixel: at | 3 is the index of the alpha, 7 for samples 4 to 7. A level of
  // 200 under an alpha of 128 becomes 100.
  return samples.map((level, at) => (at % 4 === 3 ? level : (level * samples.readUInt8(at | 3)) / 255))
}

describe('generate-icons', () => {
  test('the committed images show what the committed contract gives, but for rounding', async () => {
    const checkout = rebrandCheckout()
    const images = Object.keys(checkout.digests()).filter((name) => /\.(png|ico)$/.test(name))
    const committed = images.map((name) => ({ name, file: checkout.read(name) }))
    const { status, stdout } = await checkout.run('generate-icons')
    expect(status).toBe(0)
    expect(stdout.trim().split('\n').at(-1)).toBe(sha256(checkout.read('desktop/build/app-icon.png')))

    // The application icon, its two derivations, the client mark and six tray bitmaps. The count
    // also keeps the loop from passing over an empty list.
    expect(committed).toHaveLength(10)
    for (const { name, file } of committed) {
      const before = await visibleSamples(name, file)
      const after = await visibleSamples(name, checkout.read(name))
      expect(after.length, name).toBe(before.length)
      const squares = before.reduce((sum, level, at) => sum + (level - (after[at] ?? 0)) ** 2, 0)
      // The root mean square forgives many small differences but few large ones: one sample in a
      // hundred off by 20 already gives 2.
      expect(Math.sqrt(squares / before.length), name).toBeLessThan(2)
    }
  })

  test('derives every image from those on the command line, whatever the contract holds', async () => {
    const bitmap = (await picture(4, 4).toBuffer()).toString('base64')
    const checkout = rebrandCheckout({
      [CONTRACT]: 'not JSON',
      'wide.png': await picture(200, 100).toBuffer(),
      'mark.svg': svg(
        `${disc('#7be2a2')}<image width="12" height="12" href="data:image/png;base64,${bitmap}"/>`,
      ),
    })
    const { status, stdout } = await checkout.run('generate-icons', ['--tray-svg', 'mark.svg', 'wide.png'])
    expect(status).toBe(0)
    expect(stdout).toContain(`app-icon source ← ${join(checkout.root, 'wide.png')} (png 200x100)`)
    const built = (name: string) => checkout.read(`desktop/build/${name}`)

    // The rounding applies to the square, so the picture keeps its own corners.
    expect(await pixel(built('app-icon.png'), 0, 256)).toEqual(BLUE)
    // The picture of 200 by 100 becomes 1024 by 512, so rows 0 to 255 are padding and row 256 is
    // its first.
    expect((await pixel(built('app-icon.png'), 512, 255))[3]).toBe(0)
    expect((await pixel(built('app-icon-mac.png'), 99, 512))[3]).toBe(0)
    expect(await pixel(built('app-icon-mac.png'), 100, 512)).toEqual(BLUE)

    expect(await pixel(built('tray-icon-blue@2x.png'), 16, 16)).toEqual(MARKER_GREEN)
    expect(await pixel(built('tray-icon-blue@2x.png'), 3, 3)).toEqual(BLUE)
    // Pixel 3 of 32 lies about 5.5 units into the mark, inside the embedded bitmap: blue above,
    // but black in the template, which keeps only alpha.
    expect(await pixel(built('tray-iconTemplate@2x.png'), 3, 3)).toEqual(BLACK)
    expect((await pixel(built('tray-iconTemplate@2x.png'), 30, 30))[3]).toBe(0)

    expect(await sharp(checkout.read(CLIENT_MARK)).metadata()).toMatchObject({ width: 63, height: 50 })
    expect(await pixel(checkout.read(CLIENT_MARK), 31, 25)).toEqual(MARKER_GREEN)

    const payloads = icoPayloads(built('app-icon.ico'))
    const centre = (size: number) => {
      const frame = payloads[WINDOWS_APP_ICON_SIZES.indexOf(size)] ?? Buffer.alloc(0)
      // The header counts twice the height, since the rows of the mask follow those of the
      // colours.
      expect([frame.readUInt32LE(0), frame.readInt32LE(8)]).toEqual([40, 2 * size])
      // Row size / 2, column size / 2: for 40, 20 rows of 160 bytes and 20 pixels of 4 make 3280,
      // which is 2 * 40 * 41.
      return [...frame.subarray(40 + 2 * size * (size + 1)).subarray(0, 4)]
    }
    expect(centre(40)).toEqual(BLACK)
    expect(centre(128)).toEqual(near(200, 80, 20, 255)) // Blue first.
    // The directory of 262 bytes and fifteen bitmap frames of 224,288 bytes together come first,
    // so no frame before the one of 256 pixels is a PNG.
    expect(built('app-icon.ico').indexOf('\x89PNG', 0, 'latin1')).toBe(224_550)

    // A later build knows the new colour only through the variable.
    expect((await checkout.run('generate-windows-app-icon')).stderr).toContain('fixed brand color #E86A4F')
    const told = await checkout.run('generate-windows-app-icon', [], {
      DESKTOP_TRAY_BRAND_COLOR: ' #7BE2A2 ',
    })
    expect(told.status).toBe(0)
  })

  // A colour without its # is not used, and the mark keeps the one it came with.
  test.each([
    ['#112233', '#112233'],
    ['112233', '#7BE2A2'],
  ])('gives the mark of the contract the tray colour %s as %s', async (trayIconColor, installed) => {
    const icons = { appIconSource: 'app-icon.svg', trayIconSource: 'mark.svg', trayIconColor }
    const checkout = rebrandCheckout({
      [CONTRACT]: JSON.stringify({ icons }),
      'metadata/mark.svg': svg(disc('#7BE2A2')),
    })
    expect((await checkout.run('generate-icons')).status).toBe(0)
    expect(String(checkout.read('desktop/build/tray-icon.svg'))).toBe(svg(disc(installed)))
  })

  // Red has other numbers in P3, so a profile dropped without conversion would show. At the full
  // density of 384, 3072 units would give 16384 pixels a side; scaled by 3071 / 3072 they give
  // about 16379.
  test('keeps the colours of a 16-bit image with a profile, and takes a large vector image', async () => {
    const create = { width: 8, height: 8, channels: 3, background: '#F00' } as const
    const folder = temporaryFolder({
      'deep.png': await sharp({ create }).toColourspace('rgb16').withIccProfile('p3').png().toBuffer(),
      'large.svg':
        '<svg xmlns="http://www.w3.org/2000/svg" width="3072" height="3072"><path fill="#F00" d="M0 0h3072v3072H0"/></svg>',
    })
    for (const name of ['deep.png', 'large.svg']) {
      const { png } = await normalizeAppIconSource(join(folder, name))
      expect(await pixel(png, 512, 512), name).toEqual(near(255, 0, 0, 255))
    }
  })

  test('changes nothing when an input is missing or bad', async () => {
    const checkout = rebrandCheckout({
      [CONTRACT]: '{}',
      'good.png': await picture(8, 8).toBuffer(),
      'cut.png': (await picture(300, 300).toBuffer()).subarray(0, 200),
      'good.svg': svg(disc('#7BE2A2')),
      'styled.svg': svg(`<STYLE/>${disc('#7BE2A2')}`),
      'plain.svg': svg(disc('red')),
      'unclosed.svg': svg(`<g>${disc('#7BE2A2')}`),
    })
    const before = checkout.digests()
    for (const [args, message] of [
      ['', 'contract missing icons.appIconSource'],
      ['--tray-svg good.svg', '--tray-svg needs an application image'],
      ['good.png --tray-svg', '--tray-svg needs the path'],
      ['absent.png', 'app icon source not found'],
      ['cut.png', 'unreadable image'],
      ['good.png --tray-svg absent.svg', 'tray icon source not found'],
      ['good.png --tray-svg styled.svg', 'plain <svg> document without <style>'],
      ['good.png --tray-svg plain.svg', 'must use the fixed brand color #7BE2A2'],
      ['good.png --tray-svg unclosed.svg', 'XML'],
    ] as const) {
      const result = await checkout.run('generate-icons', args.split(' ').filter(Boolean))
      expect(result, args).toMatchObject({ status: 1, stderr: expect.stringContaining(message) })
      // Checked after each case, since they share the checkout. A good image with a bad mark must
      // not be installed either.
      expect(checkout.digests(), args).toEqual(before)
    }
  })
})

describe('the derivations', () => {
  test.each([generateMacAppIcon, generateWindowsAppIcon])(
    'refuse a source outside the contract',
    async (derive) => {
      const deep = (edge: number) => picture(edge, edge).ensureAlpha().toColourspace('rgb16')
      // Each source breaks one condition only: the edge, the depth or the profile.
      const sources = {
        'small.png': await deep(1023).withIccProfile('srgb').toBuffer(),
        'shallow.png': await picture(1024, 1024).ensureAlpha().withIccProfile('srgb').toBuffer(),
        'unprofiled.png': await deep(1024).toBuffer(),
      }
      const folder = temporaryFolder(sources)
      for (const name of Object.keys(sources)) {
        await expect(derive(join(folder, name), join(folder, 'out'))).rejects.toThrow('1024x1024 RGBA16 PNG')
      }
      // The two spellings resolve to one path. No such file exists, so the paths must be compared
      // before the source is read.
      await expect(derive(join(folder, 'out'), `${folder}/./out`)).rejects.toThrow(
        'must not overwrite the source',
      )
    },
  )

  test('refuse a mark that spells the brand colour in other letters', async () => {
    const checkout = rebrandCheckout({ 'desktop/build/tray-icon.svg': svg(disc('#e86a4f')) })
    const before = checkout.digests()
    for (const command of ['generate-tray-icons', 'generate-windows-app-icon']) {
      // A blank variable counts as unset, so the default colour applies, and the mark must spell
      // it in exactly these letters.
      expect(await checkout.run(command, [], { DESKTOP_TRAY_BRAND_COLOR: '  ' })).toMatchObject({
        status: 1,
        stderr: `${command}: tray-icon.svg must use the fixed brand color #E86A4F\n`,
      })
    }
    expect(checkout.digests()).toEqual(before)
  })

  test('store a frame bottom-up, and mask only its fully transparent pixels', () => {
    const rgba = Buffer.alloc(4 * 36 * 36, 255)
    rgba.set([1, 2, 3, 0], 4 * 33)
    rgba.set([4, 5, 6, 1], 4 * 34)
    const frame = encodeDibFrame(rgba, 36)
    // 40 bytes of header, 4 * 1296 of colour, and 36 mask rows, each padded to 8 bytes.
    expect(frame).toHaveLength(5512)
    expect([...frame.subarray(40 + 4 * (35 * 36 + 33)).subarray(0, 8)]).toEqual([3, 2, 1, 0, 6, 5, 4, 1])
    // The top row comes last. Its pixel 33 is the second bit of the fifth byte, 0x40; pixel 34,
    // with an alpha of 1, leaves its bit clear.
    expect(frame.subarray(-8 * 36).toString('hex')).toBe(`${'00'.repeat(8 * 35)}0000000040000000`)
  })
})
