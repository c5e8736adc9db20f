/** The Web client's own instances, which the kit must share with every plugin. */
export const SEED_MODULES = ['react', 'react/jsx-runtime', 'react-dom', 'react-dom/client']

/** What the vendor core adds to the page's module table: module id, and the core's export that holds it. */
export const KIT_MODULES = { antd: 'antd', '@ant-design/cssinjs': 'cssinjs', '@ant-design/icons': 'icons' }

export const VENDOR_FOLDER = 'shell-vendor'
export const VENDOR_FILES = { core: 'vendor-core.js', merge: 'vendor.js', styles: 'vendor.css' }
