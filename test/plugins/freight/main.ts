/** A panel whose buttons send files through the sidecar. Its status is JSON: how often a button was pressed, and the outcome. */
import { plugin, type Call, type Invocation } from '../client.ts';
import { createViews, h } from '../view-builder.ts';

/**
 * The states after which a transfer no longer changes. The loop in follow would go on for ever
 * with a last state that isn't listed here.
 */
const FINAL = ['succeeded', 'failed', 'cancelled', 'outcome-unknown'];
const PLACE = { connId: 'main', bucket: 'yard', key: 'crate.bin' };

export const activate = plugin((client) => {
  createViews(client).panel('freight', async (view) => {
    const endpoint = await client.call('settings.get', 'store');
    const sidecarHandshake = JSON.parse(await client.call('settings.get', 'handshake'));
    // Shared by the buttons: Connect sets the carrier, and each new transfer takes the place of
    // the one before.
    let carrier: unknown;
    let transfer: unknown;
    let presses = 0;

    // Each watch names the revision seen last, so that the answer can wait for something newer.
    // The transfer is closed only after a final state, since it can't be watched once it is
    // closed.
    async function follow(call: Call): Promise<unknown> {
      let seen = await call('sidecar.transfer.start', transfer, 0);
      while (!FINAL.includes(seen.state)) seen = await call('sidecar.transfer.watch', transfer, seen.revision);
      await call('sidecar.transfer.close', transfer);
      return seen;
    }
    async function create(call: Call, operation: string, file: object): Promise<void> {
      const options = { bindings: { file } };
      ({ transfer } = await call('sidecar.transfer.create', 'carrier', operation, PLACE, options));
    }
    async function createUpload(call: Call): Promise<void> {
      // The picked source is bound to this sidecar, operation and slot, which must match the
      // 'carrier', 'put' and file binding that create uses.
      const bound = { sidecarId: 'carrier', operationId: 'put', slotId: 'file' };
      const { ref: source } = await call('sidecar.transfer.pickSource', bound);
      await create(call, 'put', { source });
    }

    const deeds: Readonly<Record<string, (call: Call) => Promise<unknown>>> = {
      // Has to be pressed before the others, since the sidecar finds the store by the connId that
      // is sent here.
      async Connect(call) {
        carrier = await call('process.start', '', [], { sidecar: 'carrier', sidecarHandshake });
        const payload = { connId: PLACE.connId, config: { endpoint, secretKey: '' } };
        const request = { method: 'POST', timeoutMs: 30_000, body: JSON.stringify({ operation: 'connect', payload }) };
        // The sidecar wraps its answer, and only the value is shown. A refusal has no value and
        // appears as null.
        return JSON.parse((await call('process.sidecarCall', carrier, '/rpc', request, 'connect')).body).value;
      },
      async Upload(call) {
        await createUpload(call);
        return follow(call);
      },
      // Starts the upload but neither follows nor closes it, so the transfer is still under way
      // when the button has done its work.
      async Begin(call) {
        await createUpload(call);
        return (await call('sidecar.transfer.start', transfer, 0)).state;
      },
      async Download(call) {
        await create(call, 'get', { target: await call('ui.pickSaveTarget', 'crate.bin') });
        return follow(call);
      },
    };

    function button(label: string) {
      const click = async (_data: unknown, { call }: Invocation): Promise<void> => {
        const outcome = await deeds[label]!(call).catch((error: Error) => error.message);
        // The count makes two equal outcomes in a row distinguishable. A first press of Connect
        // that succeeds gives [1,{"open":"main"}].
        view.fill('status', JSON.stringify([(presses += 1), outcome ?? null]));
      };
      return h('button', { class: 'v-btn', on: { click: [click, { actionSlots: ['picker'] }] } }, label);
    }
    const status = h('p', { class: 'v-hint', role: 'status', as: 'status' }, '[0,null]');
    view.draw(h('div', { class: 'v-panel v-form' }, ...Object.keys(deeds).map(button), status));
  });
});
