import type { Context, Hono } from 'hono'
import type { z } from 'zod'
import { findInWorkspace } from '../files/access'
import { readPath } from '../files/paths'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { requestDirectory } from '../http/directory'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import { requireCheckout, type Checkout } from './checkout'
import { findReadableFolder } from './readable-folder'
import { changeCheckout } from './run/change-checkout'
import { withoutFilters } from './run/file-programs'

// What the calls below /api/git have in common.

/** `checkoutOf` finds any folder's checkout, for reading; `ownCheckoutOf` only those of the workspace, which may be changed. */
export type CheckoutFinders = Record<'checkoutOf' | 'ownCheckoutOf', (context: Context) => Promise<Checkout>>

export function createFinders(services: Pick<Services, 'workspace' | 'settings'>): CheckoutFinders {
  const folderOf = ({ req }: Context) => readPath(requestDirectory(req.raw))
  return {
    checkoutOf: async (context) => requireCheckout(await findReadableFolder(services, context.req.raw, folderOf(context))),
    ownCheckoutOf: async (context) => {
      const checkout = await requireCheckout(await findInWorkspace(services.workspace, folderOf(context)))
      // Refuses a repository that names another folder for its files.
      await withoutFilters(checkout)
      return checkout
    },
  }
}

/** For calls that change a checkout, one after the other. A change that has nothing to tell is answered with its success. */
export function changeCalls(http: Hono, { ownCheckoutOf }: CheckoutFinders) {
  return <Schema extends z.ZodType, Answer>(
    path: string,
    schema: Schema,
    change: (checkout: Checkout, body: z.output<Schema>, signal: AbortSignal) => Promise<Answer>,
  ): void => {
    http.post(`/api/git/${path}`, async (context) => {
      const body = await readBody(context.req.raw, schema)
      const checkout = await ownCheckoutOf(context)
      return answerJson((await changeCheckout(checkout, (signal) => change(checkout, body, signal))) ?? { success: true })
    })
  }
}

export function readCount(text: string | undefined, usual: number, most: number): number {
  const count = Number(text ?? usual)
  if (!Number.isInteger(count) || count < 0) throw new HttpFailure(400, 'This is not a number of lines or commits.')
  return Math.min(count, most)
}

export function requireQuery({ req }: Context, name: string): string {
  const value = req.query(name)
  if (!value) throw new HttpFailure(400, `"${name}" is missing.`)
  return value
}
