export * as cssinjs from '@ant-design/cssinjs'
export * as icons from '@ant-design/icons'
export * as antd from 'antd'
