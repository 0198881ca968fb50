/*
 * Requests one document's diagnostics and feeds the answer into the publication bound to the
 * connection, or into one made for this call alone. The row is claimed before the request goes
 * out, so a newer list for the file cancels the request. An answer or a failure counts only while
 * the row is current and the text unchanged. Cancellations, an unknown method and a missing ESLint
 * configuration pass silently; other failures become a degraded state.
 */
import { isLspCancellation, LSP_METHOD_NOT_FOUND } from '#contracts/shared/lsp/records.ts';
import { ESLINT_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { LanguageServerClient } from '../client/client.ts';
import { codeOf } from '../errors.ts';
import { MAX_PULL_ATTEMPTS } from '../limits.ts';
import { memberOf } from '../member-of.ts';
import { REQUEST_TIMEOUT_MS } from '../protocol/limits.ts';
import { eslintIssue, eslintIssueForLog } from '../servers/eslint-issues.ts';
import { publishDegraded, serverMayPublishDiagnostics, type ProviderTrafficContext } from './context.ts';
import { diagnosticPublication, diagnosticSubject, providerDiagnosticsFor } from './publication.ts';

const METHOD = 'textDocument/diagnostic';

/** Asks a server that does not push for a document's diagnostics. An answer for an older text is dropped. */
export async function pullProviderDiagnostics(
  context: ProviderTrafficContext,
  client: LanguageServerClient,
  filePath: string,
): Promise<void> {
  if (!context.options.onDiagnostics || !serverMayPublishDiagnostics(context.config)) return;
  if (!client.supports(METHOD)) return;
  const bound = providerDiagnosticsFor(client.connection);
  // A publication made here has an empty `fail`, so an excessive list degrades the server's state
  // without failing the connection.
  const publication = bound ?? diagnosticPublication(context, () => {});
  const held = client.held(filePath);
  const isSameText = (): boolean => !client.closed && client.held(filePath) === held;
  const row = publication.begin(diagnosticSubject(context, filePath), Date.now() + REQUEST_TIMEOUT_MS, isSameText);
  if (row === undefined) return;

  const ask = async (attempt: number): Promise<unknown> => {
    const { promise, cancel } = client.request(METHOD, { textDocument: { uri: client.uriOf(filePath) } });
    // Each attempt puts in its own `cancel`; otherwise ending the row would cancel a request that
    // is already over.
    row.cancel = cancel;
    return await promise.catch((error: unknown) => {
      // Counting starts at 1, so a maximum of 3 would mean one request and two repeats. All share
      // the row's first deadline.
      if (attempt < MAX_PULL_ATTEMPTS && wasGivenUp(error) && publication.isCurrent(row)) return ask(attempt + 1);
      throw error;
    });
  };
  try {
    const answer = await ask(1);
    if (publication.isCurrent(row))
      await publication.submit(row, memberOf(answer, 'items'), client.connection.receivedMessageBytes(answer) ?? 0);
  } catch (error) {
    if (publication.isCurrent(row)) reportFailedPull(context, filePath, error);
  } finally {
    // Does nothing after a finished `submit`, but frees the file when the request failed or its
    // answer came too late.
    publication.abandon(row);
    if (!bound) await publication.dispose();
  }
}

function wasGivenUp(error: unknown): boolean {
  return isLspCancellation({ code: codeOf(error) });
}

function reportFailedPull(context: ProviderTrafficContext, filePath: string, error: unknown): void {
  if (wasGivenUp(error) || codeOf(error) === LSP_METHOD_NOT_FOUND) return;
  const detail = failureText(error);
  if (context.config.id !== ESLINT_LANGUAGE_SERVER_ID) return publishDegraded(context, { filePath, detail });
  // A text that matches no known issue is reported under the general validation code.
  const issue = eslintIssueForLog(detail) ?? eslintIssue('VORN_LSP_ESLINT_VALIDATION_FAILED');
  // A file without a configuration is simply not linted.
  if (issue.code !== 'VORN_LSP_ESLINT_CONFIG_MISSING') publishDegraded(context, { ...issue, filePath });
}
