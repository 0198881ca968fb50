/*
 * Finds out where releases are published, reads their description and fetches bytes from there.
 * The feed's address comes from a file among the application's resources; the description then
 * names an installer, which is resolved against that address. Configured addresses, installer
 * addresses and redirects go through `trustedAddress`, which throws for what it doesn't accept.
 * `newerRelease` returns a release after version, size and digest have been checked, so later
 * steps can compare a file with them.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { compareSemver, parseSemver } from '#contracts/plugin-api/packages/engines.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { isNotFound } from '../filesystem/file-errors.ts';
import type { Release } from './contract.ts';
import { MAX_INSTALLER_BYTES, MAX_REDIRECTS, SILENCE_TIMEOUT_MS } from './limits.ts';

const FEED_FILE = 'update-feed.json';
const LOOPBACK = /^(localhost|127(\.\d+){3}|\[::1\])$/;

/** The address of the latest release's description, beside which the installers lie. Null in a build without a feed. */
export function publishedInstallersUrl(resourcesDirectory: string): URL | null {
  try {
    // A missing `url` becomes the text "undefined", which is no absolute address and throws. Null
    // is kept for a feed file that doesn't exist.
    const { url } = JSON.parse(readFileSync(path.join(resourcesDirectory, FEED_FILE), 'utf8')) as { url?: unknown };
    return trustedAddress(String(url));
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
}

/** Whoever could change what comes from it could run any program here. */
function trustedAddress(address: string, base?: URL): URL {
  const url = URL.parse(address, base?.href);
  // An address that can't be parsed is null here and falls through to the error. Plain http is
  // accepted for this machine alone, as with a local test server.
  if (url?.protocol === 'https:' || (url?.protocol === 'http:' && LOOPBACK.test(url.hostname))) return url;
  throw new Error(t('update.badAddress'));
}

/** The installer that a description names, or the empty text. */
export function fileNameOf(info: unknown): string {
  if (!isPlainRecord(info)) return '';
  // `path` goes before the first entry of `files`, which serves when `path` is missing or empty.
  if (typeof info['path'] === 'string' && info['path'] !== '') return info['path'];
  const url = filesOf(info)[0]?.['url'];
  return typeof url === 'string' ? url : '';
}

function filesOf(info: Record<string, unknown>): Record<string, unknown>[] {
  return Array.isArray(info['files']) ? info['files'].filter(isPlainRecord) : [];
}

/** The release that a description tells of; null unless it is newer than the running version. */
export function newerRelease(description: string, feed: URL, runningVersion: string): Release | null {
  const unreadable = new Error(t('update.badDescription'));
  let info: unknown;
  try {
    info = JSON.parse(description);
  } catch {
    throw unreadable;
  }
  if (!isPlainRecord(info)) throw unreadable;
  const [offered, running] = [parseSemver(info['version']), parseSemver(runningVersion)];
  if (!offered || !running) throw unreadable;
  // Decided before the installer's fields are read: with 1.4.0 running, a description of 1.4.0
  // gives null even if its file list is unusable.
  if (compareSemver(offered, running) <= 0) return null;

  const name = fileNameOf(info);
  // The entry must carry exactly the chosen name. Without one, size and digest stay undefined and
  // the description is refused below.
  const { sha512, size } = filesOf(info).find((file) => file['url'] === name) ?? {};
  const digest = digestOf(sha512);
  const isSize = typeof size === 'number' && Number.isInteger(size) && size > 0 && size <= MAX_INSTALLER_BYTES;
  if (name === '' || !digest || !isSize) throw unreadable;
  // A feed at `/a/latest.json` and the name `app.zip` lead to `/a/app.zip`. A full address as the
  // name replaces the feed's, and must pass the same check.
  return { version: info['version'] as string, url: trustedAddress(name, feed).href, sha512: digest, size };
}

function digestOf(text: unknown): Uint8Array | null {
  if (typeof text !== 'string') return null;
  // A SHA-512 digest has 64 bytes: 128 hexadecimal digits, or 86 base64 characters and two signs
  // of padding.
  if (/^[0-9a-f]{128}$/i.test(text)) return Buffer.from(text, 'hex');
  return /^[A-Za-z0-9+/]{86}==$/.test(text) ? Buffer.from(text, 'base64') : null;
}

/** The bytes at an address. Every address that it is sent on to must be trusted as well. */
export async function* fetchPieces(address: string, stop: AbortSignal): AsyncGenerator<Uint8Array> {
  const ending = new AbortController();
  // Runs from before the first request, so connecting and redirects share one span of 30 seconds.
  // Once the body flows, each piece starts it anew.
  const silence = setTimeout(() => ending.abort(new Error(t('update.stalled'))), SILENCE_TIMEOUT_MS);
  const signal = AbortSignal.any([stop, ending.signal]);
  try {
    let url = trustedAddress(address);
    let response = await fetch(url, { signal, redirect: 'manual' });
    // Redirects are followed by hand because `fetch` would go on without asking `trustedAddress`.
    // A relative location is resolved against the address that sent it. After five hops a further
    // redirect counts as a refusal, since its status is not ok.
    for (let hops = 0; hops < MAX_REDIRECTS && !response.ok && response.headers.has('location'); hops += 1) {
      await response.body?.cancel();
      url = trustedAddress(response.headers.get('location')!, url);
      response = await fetch(url, { signal, redirect: 'manual' });
    }
    if (!response.ok) throw new Error(t('update.refused', { status: response.status }));
    for await (const piece of response.body ?? []) {
      silence.refresh();
      yield piece;
    }
  } finally {
    clearTimeout(silence);
    // Also reached when the consumer stops early, as `limited` does on too many bytes; the abort
    // then ends the transfer still under way.
    ending.abort();
  }
}
