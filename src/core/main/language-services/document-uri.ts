import { pathToFileURL } from 'node:url';
import { pathOfFileUri } from '#core/shared/files/file-uri.ts';
import {
  CSS_LANGUAGE_SERVER_ID,
  HTML_LANGUAGE_SERVER_ID,
  JSON_LANGUAGE_SERVER_ID,
  MARKDOWN_LANGUAGE_SERVER_ID,
  PYRIGHT_LANGUAGE_SERVER_ID,
  TYPESCRIPT_LANGUAGE_SERVER_ID,
  YAML_LANGUAGE_SERVER_ID,
} from '#core/shared/lsp/default-servers.ts';
import { pathForPlatform } from '../platform/paths/comparable-path.ts';

/** These write URIs in the strictly encoded form, and some find a document only under the very same text. */
const STRICTLY_ENCODING_SERVERS = new Set([
  CSS_LANGUAGE_SERVER_ID,
  HTML_LANGUAGE_SERVER_ID,
  JSON_LANGUAGE_SERVER_ID,
  MARKDOWN_LANGUAGE_SERVER_ID,
  PYRIGHT_LANGUAGE_SERVER_ID,
  TYPESCRIPT_LANGUAGE_SERVER_ID,
  YAML_LANGUAGE_SERVER_ID,
]);

/** The URI under which a server knows a file. */
export function documentUriForServer(serverId: string, filePath: string): string {
  return STRICTLY_ENCODING_SERVERS.has(serverId) ? vscodeFileUri(filePath) : pathToFileURL(filePath).href;
}

/** The form that encodes everything but letters, digits and "-._~", with host and drive letter in lower case. */
export function vscodeFileUri(filePath: string, platform: NodeJS.Platform = process.platform): string {
  let path = pathForPlatform(platform).resolve(filePath);
  let authority = '';
  if (platform === 'win32') {
    const slashed = path.replaceAll('\\', '/');
    const share = /^\/\/([^/]+)(.*)$/s.exec(slashed);
    authority = share?.[1]?.toLowerCase() ?? '';
    path = (share ? share[2] || '/' : `/${slashed}`).replace(/^\/[A-Z]:/, (drive) => drive.toLowerCase());
  }
  try {
    return `file://${authority.replaceAll(/[^:[\]]+/g, encode)}${path.replaceAll(/[^/]+/g, encode)}`;
  } catch {
    return pathToFileURL(filePath).href;
  }
}

function encode(part: string): string {
  return encodeURIComponent(part).replaceAll(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`);
}

/** The file that a server names, in whatever encoding; null for anything else. Compare these, never URI texts. */
export function pathOfServerUri(uri: unknown): string | null {
  return typeof uri === 'string' ? pathOfFileUri(uri, process.platform) : null;
}
