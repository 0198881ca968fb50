/*
 * Lets a plugin work with a secret as a draft that the broker host holds. A typed draft is stored
 * under a name, and only the name is returned; an imported one is adopted from the host. Later
 * calls pass the draft, and its text is looked up here to fill a test request or a host service
 * call. What a test returns is cut down before the plugin sees it.
 */
import { captureSecretDraftResponse, fillSecretDraft } from '#contracts/plugin-api/secrets/draft-test.ts';
import { secretForms } from '#contracts/shared/boundary/secret-forms.ts';
import { draftText } from '../../bridges/draft-bindings.ts';
import { holdDraft, secretCallPorts } from '../../bridges/secret-call-ports.ts';
import { askThroughHost, type BrokerHandlers } from '../contract.ts';
import { frameOf, runWorkerHostDialog, TEXT_ANSWER } from './views/dialogs.ts';

/** One count for all plugins of the window. */
let promptedDrafts = 0;

export const secretDrafts: BrokerHandlers = {
  'ui.promptSecret': (call, [title, options]) =>
    runWorkerHostDialog(call, {
      schema: TEXT_ANSWER,
      async run() {
        const { host, invocation, effect } = call;
        // A field of several lines can't be masked.
        const typed = await host.internals.prompt(title, {
          ...options,
          ...frameOf(call),
          password: true,
          multiline: false,
        });
        // Both a dismissed prompt and an empty text end here, before the count goes up.
        if (!typed) return null;
        effect?.signal.throwIfAborted();
        // The prompt may have been open for long, so the abort and the invocation are checked
        // again before anything is stored.
        host.scopes.assertCallable(invocation, undefined);
        // Counts up before use: the first name is 'prompt-1', the next 'prompt-2', even if another
        // plugin asked.
        const name = `prompt-${++promptedDrafts}`;
        host.secretDrafts.adoptTyped(name, typed);
        // The plugin gets the name only once the hold for this invocation has succeeded.
        await holdDraft(host, invocation, name);
        return name;
      },
    }),
  async 'secrets.importDraft'(call, request) {
    const { host, api, principal, invocation } = call;
    host.scopes.assertInteractionWait(invocation);
    const imported = await askThroughHost(call, 'dialog', () => api.pluginSecretImportDraft(principal, ...request));
    try {
      // Awaited inside the try block, so that a failed adoption also closes the imported draft in
      // the host.
      return await secretCallPorts(host, principal, invocation).adoptImported(imported);
    } catch (error) {
      // The host may have dropped it already, with the plugin.
      await api.pluginSecretCloseImported(principal, imported.handle).catch(() => {});
      // A failure to close was swallowed above, so the plugin hears why the adoption failed.
      throw error;
    }
  },
  'secrets.closeImported'({ host }, [draft]) {
    // A draft for which importedOf gives null is left alone, so this call doesn't release it.
    if (host.secretDrafts.importedOf(draft) !== null) host.secretDrafts.release(draft);
  },
  /** Only inside the person's action, and the plugin learns of the answer no more than it declared. */
  async 'secrets.testDraft'({ host, api, principal, invocation }, [draft, request, declaration]) {
    const ports = secretCallPorts(host, principal, invocation);
    const secret = draftText(ports, draft);
    const { status, ok, body, error } = await api.httpRequest(fillSecretDraft(request, secret), principal);
    if (error !== undefined) {
      // An error text may repeat the secret, so each of its forms is cut out: if 'k1' is one, 'bad
      // key k1' becomes 'bad key '.
      const bare = secretForms(secret).reduce((text, form) => text.replaceAll(form, ''), error);
      return { status, ok, error: bare };
    }
    // Without a declaration the body is dropped, and only the status and ok are returned.
    if (!declaration) return { status, ok };
    return { status, ok, capture: captureSecretDraftResponse(body, declaration, secret) };
  },
  'secrets.draftHostService': ({ host, api, principal }, [draft, localId, operationId, input, options]) =>
    host.secretDrafts.use(draft, (secret) =>
      api.pluginHostServiceCallDraft(principal, localId, operationId, input, secret, options),
    ),
};
