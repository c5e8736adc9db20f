import { type Erp, type ErpOptions, startErp } from 'stand-in-services/erp'
import { onTestFinished } from 'vitest'

/** The local ERP, for as long as the running test lasts. */
export async function testErp(options?: ErpOptions): Promise<Erp> {
  const erp = await startErp(options)
  onTestFinished(() => erp.close())
  return erp
}
