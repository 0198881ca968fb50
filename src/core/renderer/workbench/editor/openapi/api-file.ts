import { API_SNIFF_UNITS } from './limits.ts';

export function mayBeApiFile(fileName: string): boolean {
  return /\.(?:json|ya?ml)$/i.test(fileName);
}

/** A quick look, which parses nothing. A dependency of that name with a range for its version is not taken for one. */
export function looksLikeApiSpec(fileName: string, source: string): boolean {
  const version = /(?:^|[\s{,])["']?(?:openapi|swagger)["']?\s{0,40}:\s{0,40}["']?\d/;
  return mayBeApiFile(fileName) && version.test(source.slice(0, API_SNIFF_UNITS));
}
