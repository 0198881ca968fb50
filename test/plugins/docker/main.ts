/** Shows all that it gets of a container's inspection, and has the window show the first variable's value. */
import { plugin } from '../client.ts';
import { createViews, h } from '../view-builder.ts';

export const activate = plugin((client) => {
  createViews(client).panel('details', async (view) => {
    // A refused call yields its message instead of failing, so one refusal doesn't keep the other
    // attempts from being shown.
    const attempt = (method: string, ...args: unknown[]) =>
      client.call(method, ...args).catch((error: Error) => error.message);
    // Names this view as the one that the output is for. The attempts without it show what the
    // plugin gets otherwise.
    const output = { outputView: view.viewId };
    const got = {
      details: await attempt('native.run', 'docker', 'container-details', {}, output),
      redacted: await attempt('native.run', 'docker', 'inspect-redacted', {}),
      byExec: await attempt('exec.run', 'docker', ['inspect'], null, { operation: 'container-details', ...output }),
      withoutView: await attempt('native.run', 'docker', 'container-details', {}),
      unnamed: await attempt('exec.run', 'docker', ['inspect'], null, null),
    };
    // If the first attempt was refused, details is a plain message without a projection. There is
    // no reference then, and the second paragraph is drawn without operations.
    const ref = got.details.projection?.sets.environment;
    view.draw(
      h('p', { role: 'status' }, JSON.stringify(got)),
      h('p', { title: 'Value', ops: ref ? [{ op: 'host-text', ref, leaf: 0 }] : [] }),
    );
  });
});
