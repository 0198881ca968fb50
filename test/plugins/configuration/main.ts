/** Changes the targets of its manifest. The status bar shows what came of it. */
import { plugin } from '../client.ts';

export const activate = plugin(({ command, call }) => {
  let answers = 0;
  // Takes success and failure alike: a refused call becomes text such as `2: failed: some_code`,
  // and the command doesn't reject because of it.
  async function show(work: Promise<unknown>): Promise<void> {
    const answer = await work.then(
      (value) => JSON.stringify(value),
      (error: { code?: string; message: string }) => `failed: ${error.code ?? error.message}`,
    );
    // The count makes two equal answers differ, so a new one can be told from the one before. The
    // first answer adds the item, later ones update it under the same id.
    const text = `${(answers += 1)}: ${answer}`;
    await (answers > 1 ? call('ui.updateStatusBarItem', 'said', text) : call('ui.addStatusBarItem', 'said', { text }));
  }
  // Answers a function, so that `map` makes one request for each target id.
  const request = (operationId: string, text?: string) => (localId: string) => ({
    localId,
    operationId,
    params: text === undefined ? {} : { text },
    bindings: {},
  });
  const all = ['json', 'toml', 'yaml', 'env'];
  // `change`, `retry` and `crash` ask for the same thing under different idempotency keys, and so
  // do `add` and `fail`.
  const commands: Record<string, readonly [method: string, ...args: unknown[]]> = {
    add: ['configTargets.applyMany', all.map(request('replace-owned', 'on')), { idempotencyKey: 'add' }],
    change: ['configTargets.applyMany', all.map(request('replace-owned', 'off')), { idempotencyKey: 'change' }],
    retry: ['configTargets.applyMany', all.map(request('replace-owned', 'off')), { idempotencyKey: 'retry' }],
    fail: ['configTargets.applyMany', all.map(request('replace-owned', 'on')), { idempotencyKey: 'fail' }],
    crash: ['configTargets.applyMany', all.map(request('replace-owned', 'off')), { idempotencyKey: 'crash' }],
    remove: ['configTargets.applyMany', all.map(request('remove-owned')), { idempotencyKey: 'remove' }],
    open: ['configTargets.open', 'json'],
    recover: ['configTargets.openRecovery'],
    look: ['configTargets.inspect', all],
    configure: ['configTargets.configureAutomation', 'connect'],
    inspect: ['configTargets.inspectAutomations', ['connect']],
  };
  for (const [name, [method, ...args]] of Object.entries(commands)) {
    command(`tool.${name}`, (invocation) => show(invocation.call(method, ...args)));
  }
});
