/*
 * Builds gzipped tar archives in memory, describes them as download targets and answers requests
 * for them without a network. What joins the steps is the digest: the address that `targetOf`
 * derives from the bytes is the one by which `serving` finds them again, and any other address
 * gets a 404.
 */
import { hash } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { type Header, pack } from 'tar-stream';
import type { Fetch, PackageTarget } from './contract.ts';

export type TarFixtureEntry = Partial<Header> & { readonly name: string; readonly content?: string };

export async function tarFixture(entries: readonly TarFixtureEntry[]): Promise<Buffer> {
  const archive = pack();
  for (const { content = '', ...header } of entries) archive.entry(header, content);
  // Without this the stream has no end, and the collecting below would wait for one.
  archive.finalize();
  return gzipSync(await buffer(archive as AsyncIterable<Buffer>));
}

/** A catalogue's target for those bytes, whose address ends in their digest. */
export function targetOf(bytes: Buffer, rest: Partial<PackageTarget> = {}): PackageTarget {
  const sha256 = hash('sha256', bytes);
  const url = `https://packages.invalid/${sha256}`;
  // The rest lies last, so a caller can pair real bytes with another size or digest.
  return { url, sha256, size: bytes.length, archive: 'tgz', runtimeManifest: { made: 'here' }, ...rest };
}

/** Answers the addresses of `targetOf`. */
export function serving(...artifacts: readonly Buffer[]): Fetch {
  return (url) => {
    const bytes = artifacts.find((artifact) => targetOf(artifact).url === url);
    return Promise.resolve(bytes ? new Response(new Uint8Array(bytes)) : new Response(null, { status: 404 }));
  };
}
