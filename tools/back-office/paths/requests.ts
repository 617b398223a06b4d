/*
 * Hands out the requests waiting in `shop.asked` and files the results. A request stays on its
 * list, and is handed out again, until a till resolves it; then it is removed and the result is
 * kept under its kind and id. Designs are listed with a digest and fetched one at a time, sealed
 * for the device that asks.
 */
import { done, type Paths, refuse, remove } from '../answers'
import { sealDesign, sha256 } from '../designs'

/** What somebody in the back office asks of a till's devices, and the designs that are published for it. */
export const requestPaths: Paths = {
  'GET /api/pos/fiscal/tests/pending': ({ shop }) => ({
    json: { ok: true, tests: shop.asked.fiscalTests, clocks: shop.asked.clocks },
  }),
  'POST /api/pos/fiscal/tests/:id/resolve': ({ shop, params: [id], body }) => {
    remove(shop.asked.fiscalTests, id)
    shop.received[`fiscal test:${id}`] = body
    return { json: done }
  },
  'POST /api/pos/clock/:id/resolve': ({ shop, params: [id], body }) => {
    remove(shop.asked.clocks, id)
    shop.received[`clock:${id}`] = body
    return { json: done }
  },
  'GET /api/pos/printer/scans/pending': ({ shop }) => ({
    json: { ok: true, scans: shop.asked.printerScans },
  }),
  'POST /api/pos/printer/scans/:id/resolve': ({ shop, params: [id], body }) => {
    remove(shop.asked.printerScans, id)
    shop.received[`printers:${id}`] = body.printers
    return { json: done }
  },
  'GET /api/designs': ({ shop }) => ({
    json: {
      ok: true,
      designs: shop.designs.map(({ id, slot, signed }) => ({ id, slot, sha256: sha256(String(signed)) })),
    },
  }),
  'GET /api/designs/:id': ({ shop, params: [id = ''], headers }) => {
    const design = shop.designs.find((each) => each.id === id)
    // Decoding doesn't throw on bad base64 but skips what it can't read, so the length check below
    // is what catches a missing or broken key.
    const device = Buffer.from(headers['x-zolt-design-key'] ?? '', 'base64')
    if (!design) return refuse(404, 'not_found')
    if (device.length !== 32) return refuse(400, 'bad_device_key')
    // The sealed design is JSON text; parsing it keeps it from being encoded twice.
    return { json: JSON.parse(sealDesign(String(design.signed), id, device)) }
  },
}
