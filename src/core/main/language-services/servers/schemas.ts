/** The schemas that the JSON and YAML servers check files against. The host fetches them, within limits. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { LanguageServerManagerOptions } from '../contract.ts';
import { pathOfServerUri } from '../document-uri.ts';
import { lspError } from '../errors.ts';
import { MAX_YAML_ASSOCIATIONS, SCHEMA_CONTENT_LIMITS } from '../limits.ts';
import { readBounded, unavailable } from '../markdown/files.ts';
import { memberOf } from '../member-of.ts';

/**
 * Decides which schema belongs to which file pattern, and fetches the text of a schema by its URL.
 * `schemaContentReader` reads file URIs through `resolveInside` and web addresses through `fetch`,
 * where `readSchemaBody` caps the size. Failed downloads get a fixed prefix by which
 * `withoutFailedDownloads` later recognises and drops the diagnostic, while refusals and oversized
 * schemas stay visible. `yamlSchemaStoreAssociations` reduces the catalogue's text to its YAML
 * entries.
 */
export type SchemaContent = (url: string) => Promise<string>;

export interface SchemaAssociation {
  readonly fileMatch: readonly string[];
  readonly uri: string;
}

const SCHEMA_STORE = 'https://www.schemastore.org';
export const SCHEMA_STORE_CATALOG_URL = `${SCHEMA_STORE}/api/json/catalog.json`;

export const JSON_SCHEMA_ASSOCIATIONS: readonly SchemaAssociation[] = Object.entries({
  package: ['package.json'],
  tsconfig: ['tsconfig.json', 'tsconfig.*.json'],
  jsconfig: ['jsconfig.json', 'jsconfig.*.json'],
  eslintrc: ['.eslintrc.json'],
  prettierrc: ['.prettierrc.json'],
  babelrc: ['.babelrc.json', 'babel.config.json'],
}).map(([name, fileMatch]) => ({ fileMatch, uri: `${SCHEMA_STORE}/${name}.json` }));

/** The servers repeat a refusal's words in the diagnostic that they make of it. */
const DOWNLOAD_FAILED = 'Schema download failed';
const TOO_LARGE = 'VORN_LSP_SCHEMA_TOO_LARGE';

/** Being offline is nothing that is wrong with the person's file. */
export function withoutFailedDownloads(diagnostic: LspDiagnostic): LspDiagnostic | null {
  // It searches the whole message because a server may put its own words around the prefix.
  return diagnostic.message.includes(DOWNLOAD_FAILED) ? null : diagnostic;
}

/** Reads files that the window may read, and addresses over HTTP or HTTPS; nothing else. */
export function schemaContentReader(
  { fetch, resolveInside }: Pick<LanguageServerManagerOptions, 'fetch' | 'resolveInside'>,
  ended: AbortSignal,
): SchemaContent {
  return async (url) => {
    const filePath = pathOfServerUri(url);
    if (filePath !== null) {
      // Without a `resolveInside` every file is refused, just like a path that it answers with
      // null.
      const realPath = resolveInside?.(filePath) ?? null;
      if (realPath === null) throw unavailable();
      return new TextDecoder().decode(await readBounded(realPath, SCHEMA_CONTENT_LIMITS.maxBytes));
    }
    // This is thrown before the `try`, so it does not get the download prefix and its diagnostic
    // is kept.
    if (!/^https?:\/\//i.test(url))
      throw lspError('VORN_LSP_SCHEMA_UNSUPPORTED', 'lspErrors.schemaUnsupported', { url });
    try {
      if (fetch === undefined) throw new Error('there is no network');
      // The signal also covers reading the body, so a slow download ends at the timeout even after
      // its headers have arrived.
      const signal = AbortSignal.any([ended, AbortSignal.timeout(SCHEMA_CONTENT_LIMITS.timeoutMs)]);
      const response = await fetch(url, { signal });
      // The `await` matters: without it a failure while reading the body would bypass the `catch`
      // below and reach the caller without the prefix.
      if (response.ok) return await readSchemaBody(response, url);
      await response.body?.cancel();
      throw new Error(`HTTP ${response.status}`);
    } catch (error) {
      // The size error passes unchanged, since being too large is a fact about the schema and not
      // about the network. With the prefix its diagnostic would be dropped.
      if (memberOf(error, 'code') === TOO_LARGE) throw error;
      throw new Error(`${DOWNLOAD_FAILED}: ${failureText(error)}`, { cause: error });
    }
  };
}

export async function readSchemaBody(response: Response, url: string): Promise<string> {
  const { maxBytes } = SCHEMA_CONTENT_LIMITS;
  const tooLarge = (): Error => lspError(TOO_LARGE, 'lspErrors.schemaTooLarge', { url, limit: maxBytes / 1_048_576 });
  // This is a shortcut for honest headers. A missing header counts as 0 and an unreadable one as
  // NaN, and neither is greater than the limit, so the loop below does the counting.
  if (Number(response.headers.get('content-length')) > maxBytes) {
    // A failing cancel is swallowed so that the caller still gets the size error.
    await response.body?.cancel().catch(() => undefined);
    throw tooLarge();
  }
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  // Leaving the loop cancels the download.
  for await (const chunk of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    bytes += chunk.length;
    // Checked before the chunk is kept, so the chunks held stay within the limit. A body of
    // exactly `maxBytes` passes.
    if (bytes > maxBytes) throw tooLarge();
    chunks.push(chunk);
  }
  // Decoding waits for the joined bytes, because a character of several bytes can be split between
  // two chunks.
  return new TextDecoder().decode(Buffer.concat(chunks));
}

/** The entries of the public catalogue that are meant for YAML files, with only those patterns. */
export function yamlSchemaStoreAssociations(catalogueText: string): SchemaAssociation[] {
  let schemas: unknown;
  try {
    schemas = memberOf(JSON.parse(catalogueText), 'schemas');
  } catch {
    return [];
  }
  // The limit is applied after the filter, so catalogue entries without YAML patterns use up none
  // of it.
  return (Array.isArray(schemas) ? schemas.filter(isPlainRecord) : [])
    .flatMap(({ url, fileMatch: patterns }) => {
      if (typeof url !== 'string' || !Array.isArray(patterns)) return [];
      // From ['a.json', 'b.yml'] only 'b.yml' remains. The pattern is not anchored at the end, so
      // a name such as 'c.yaml.tpl' is kept too.
      const fileMatch = patterns.filter((one): one is string => typeof one === 'string' && /\.ya?ml/.test(one));
      return fileMatch.length > 0 ? [{ uri: url, fileMatch }] : [];
    })
    .slice(0, MAX_YAML_ASSOCIATIONS);
}
