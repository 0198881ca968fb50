/*
 * Builds the callbacks through which one server's connection answers requests and takes in
 * notifications. A set picked by the server's id is laid over the common configuration answer,
 * while the common request and notification hooks run first and hand on what they do not settle.
 * Pushed diagnostics go through one publication, made when the connection opens and bound to its
 * identity, where other code can find it. Closing ends that publication together with whatever the
 * server's own set holds.
 */
import {
  ESLINT_LANGUAGE_SERVER_ID,
  JSON_LANGUAGE_SERVER_ID,
  MARKDOWN_LANGUAGE_SERVER_ID,
  YAML_LANGUAGE_SERVER_ID,
} from '#core/shared/lsp/default-servers.ts';
import { pathOfServerUri } from '../document-uri.ts';
import { MarkdownClient } from '../markdown/markdown-client.ts';
import { memberOf } from '../member-of.ts';
import type { ConnectionHooks } from '../protocol/connection.ts';
import { REQUEST_TIMEOUT_MS } from '../protocol/limits.ts';
import { eslintWorkspaceConfiguration } from '../servers/eslint-configuration.ts';
import {
  eslintIssueForLog,
  eslintIssueForNotification,
  eslintIssueForRequest,
  type EslintIssue,
} from '../servers/eslint-issues.ts';
import { schemaContentReader } from '../servers/schemas.ts';
import { languageServerWorkspaceConfiguration } from '../servers/server-settings.ts';
import { publishDegraded, serverMayPublishDiagnostics, type ProviderTrafficContext } from './context.ts';
import {
  bindProviderDiagnostics,
  diagnosticPublication,
  diagnosticSubject,
  type ProviderDiagnosticPublication,
} from './publication.ts';

const UNHANDLED = { handled: false };

/** How the host answers one server, and what it does with the things that the server says unasked. */
export function createProviderConnectionHooks(context: ProviderTrafficContext): ConnectionHooks {
  const { config, rootPath, options } = context;
  const own = hooksOfServer(context);
  let publication: ProviderDiagnosticPublication | undefined;
  return {
    // Some servers report nothing at all when a section is answered with null.
    configuration: (items) =>
      items.map((item) => {
        const section = memberOf(item, 'section');
        return (
          languageServerWorkspaceConfiguration(config.id, section, rootPath, options.projectPythonExecutable) ?? {}
        );
      }),
    ...own,
    // Neither side effect settles the request: it still goes to the server's own hooks, and
    // UNHANDLED is the answer when those are absent or return nothing.
    onRequest(method, params) {
      if (method === 'workspace/diagnostic/refresh') context.refresh();
      if (method.startsWith('client/')) keepRegistrations(context, params);
      return own.onRequest?.(method, params) ?? UNHANDLED;
    },
    ...(options.applyEdit && {
      // Currency is checked before anything is applied, so an edit from a replaced or disabled
      // server is answered with false and never reaches the host. The hook exists only when the
      // host offers `applyEdit`.
      applyEdit: async (edit, label) =>
        context.isCurrent() && context.applying(edit, (texts) => options.applyEdit!(edit, label, texts)),
    }),
    onConnection(connection) {
      // The publication needs this connection's `fail`, so it cannot be made earlier. Until then
      // `publication` is undefined and a pushed list is dropped.
      publication = diagnosticPublication(context, connection.fail);
      bindProviderDiagnostics(connection.identity, publication);
      own.onConnection?.(connection);
    },
    onNotification(method, params, bytes) {
      // Pushed diagnostics end here: the server's own notification hook sees every other method,
      // but not this one.
      if (method !== 'textDocument/publishDiagnostics') return own.onNotification?.(method, params, bytes);
      const filePath = pathOfServerUri(memberOf(params, 'uri'));
      if (filePath === null || !serverMayPublishDiagnostics(config)) return;
      // Also a list for an older version counts: not every server says it again when nothing has changed.
      const row = publication?.begin(diagnosticSubject(context, filePath), Date.now() + REQUEST_TIMEOUT_MS, () => true);
      const found = memberOf(params, 'diagnostics');
      // `begin` has already ended an older row for the same file. `carried` gets the version that
      // the server named, so that findings can be moved to the present text. The promise may float
      // because `submit` handles its own failures.
      if (row) void publication?.submit(row, context.carried(filePath, memberOf(params, 'version'), found), bytes);
    },
    // Both are started at once, and the close is complete only when the running publications and
    // the server's own clean-up are done. A server that never connected has no publication to end.
    onClose: () => Promise.all([publication?.dispose(), own.onClose?.()]),
  };
}

/** Of all that a server may register later, only what it wants to hear of the disk is kept. */
function keepRegistrations({ files }: ProviderTrafficContext, params: unknown): void {
  // A missing or malformed list counts as empty. Of two entries for "textDocument/formatting" and
  // "workspace/didChangeWatchedFiles", only the second is left.
  const entriesOf = (name: string): unknown[] => {
    const given = memberOf(params, name);
    const entries: unknown[] = Array.isArray(given) ? given : [];
    return entries.filter((entry) => memberOf(entry, 'method') === 'workspace/didChangeWatchedFiles');
  };
  // The protocol's own spelling.
  for (const entry of entriesOf('unregisterations')) files.unregister(memberOf(entry, 'id'));
  // Removal comes first, so an id that stands in both lists ends up with its new watchers.
  for (const entry of entriesOf('registrations'))
    files.register(memberOf(entry, 'id'), memberOf(entry, 'registerOptions', 'watchers'));
}

/**
 * An id that is not listed gets an empty set, which leaves the common hooks to do all the work.
 */
function hooksOfServer(context: ProviderTrafficContext): ConnectionHooks {
  switch (context.config.id) {
    case ESLINT_LANGUAGE_SERVER_ID:
      return eslintHooks(context);
    case JSON_LANGUAGE_SERVER_ID:
    case YAML_LANGUAGE_SERVER_ID:
      return schemaHooks(context);
    case MARKDOWN_LANGUAGE_SERVER_ID:
      return markdownHooks(context);
    default:
      return {};
  }
}

/**
 * Configuration, requests, notifications and error logs can each reveal an issue. All four go
 * through `report`, which skips null and undefined and turns the rest into a degraded state.
 */
function eslintHooks(context: ProviderTrafficContext): ConnectionHooks {
  const { rootPath } = context;
  const report = (issue: EslintIssue | null | undefined): void => {
    if (issue) publishDegraded(context, issue);
  };
  return {
    // Takes the place of the common configuration answer. An item without settings still gets an
    // empty object, and the answers keep the order of the items.
    configuration: (items) =>
      items.map((item) => {
        const answer = eslintWorkspaceConfiguration(rootPath, item);
        report(answer?.issue);
        return answer?.settings ?? {};
      }),
    onRequest(method, params) {
      report(eslintIssueForRequest(method, params, rootPath));
      // Any "eslint/" request is acknowledged with an empty result, even when it has just been
      // reported as an issue, so the server is not left with an unanswered request. Other methods
      // are inspected too but stay unhandled.
      return method.startsWith('eslint/') ? { handled: true, result: {} } : UNHANDLED;
    },
    onNotification: (method, params) => report(eslintIssueForNotification(method, params, rootPath)),
    // Its remarks name a sound "eslint.config.js" too.
    onLog: (text, isError) => report(isError ? eslintIssueForLog(text) : null),
  };
}

/**
 * The reader holds the signal of one controller for the life of the connection, so `onClose` can
 * call off the reads that are still under way.
 */
function schemaHooks({ options }: ProviderTrafficContext): ConnectionHooks {
  const closed = new AbortController();
  const schemaContent = schemaContentReader(options, closed.signal);
  return {
    onRequest(method, params) {
      if (method !== 'vscode/content') return UNHANDLED;
      // The parameter may come bare or in a list: "a" and ["a"] both ask for "a".
      return { handled: true, result: schemaContent(String(Array.isArray(params) ? params[0] : params)) };
    },
    onClose: () => closed.abort(),
  };
}

/**
 * The client sends its requests over the connection, so it is made only when there is one. A
 * request that comes before that finds no client and stays unhandled.
 */
function markdownHooks({ config, rootPath, options, heldText }: ProviderTrafficContext): ConnectionHooks {
  let markdown: MarkdownClient | undefined;
  return {
    onConnection({ identity }) {
      markdown = new MarkdownClient({
        rootPath,
        extensions: config.extensions,
        heldText,
        resolveInside: options.resolveInside ?? (() => null),
        parserScript: options.markdownWorker,
        request: (method, params) => identity.request(method, params).promise,
      });
    },
    onRequest(method, params) {
      const result = markdown?.answer(method, params);
      // Only undefined means that the client has no answer; null is a result and is sent back as
      // one.
      return result === undefined ? UNHANDLED : { handled: true, result };
    },
    onClose: () => markdown?.dispose(),
  };
}
