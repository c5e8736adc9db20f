/*
 * Checks the window options as plain objects for each platform and mode, without opening a window.
 * The `options` helper fixes the sizes, title, icon and preload script, so that the cases differ
 * only in platform, mode and material.
 */
import { expect, test } from 'vitest'
import type { DesktopShellMode, DesktopWindowMaterial } from '../../contracts/presentation.ts'
import { desktopWindowOptions } from './main-window-options.ts'

function options(platform: string, mode: DesktopShellMode, material: DesktopWindowMaterial) {
  const spec = {
    mode,
    material,
    width: 1280,
    height: 840,
    minWidth: 900,
    minHeight: 640,
    windowTitle: 'Title',
  }
  return desktopWindowOptions(spec, 'icon.png', platform, 'preload.cjs')
}

test('macOS places the traffic lights per mode, and is see-through only when asked', () => {
  expect(options('darwin', 'advanced', 'transparent')).toMatchObject({
    title: '',
    trafficLightPosition: { x: 10, y: 16 },
    vibrancy: 'sidebar',
    backgroundColor: '#00000000',
  })
  // The material is off, so the vibrancy options are not spread in and the base background colour
  // remains.
  const opaque = options('darwin', 'extended', 'off')
  expect(opaque).toMatchObject({ trafficLightPosition: { x: 10, y: 12 }, backgroundColor: '#202124' })
  expect(opaque).not.toHaveProperty('transparent')
})

test('Windows keeps its native frame whatever the material', () => {
  expect(options('win32', 'advanced', 'mica')).toMatchObject({
    title: 'Title',
    titleBarStyle: 'hidden',
    thickFrame: true,
  })
  // Neither mode nor material reaches the Windows options, so two quite different specs must give
  // equal results.
  expect(options('win32', 'advanced', 'mica')).toEqual(options('win32', 'compatibility', 'off'))
})

test('Linux has the ordinary title bar and no other mode', () => {
  expect(options('linux', 'compatibility', 'off')).not.toHaveProperty('titleBarStyle')
  expect(() => options('linux', 'advanced', 'off')).toThrow('supported on macOS and Windows')
  // `aix` fails even in compatibility mode, because the platform list is checked before anything
  // is built.
  expect(() => options('aix', 'compatibility', 'off')).toThrow('unsupported on this platform')
})
