const ADDRESS = /^[a-z][a-z0-9+.-]*:\/\//i;
/** "user@host:path", as remotes over a secure shell are written. */
const SHORT_FORM = /^(?:[^@/]+@)?([^:/]+):(.+)$/;

/** "host/path" in lower case, the same for every spelling of one repository's address; null for a local path. */
export function canonicalRepositoryUrl(raw: string): string | null {
  const text = raw.trim();
  let host: string | undefined;
  let path: string | undefined;
  if (ADDRESS.test(text)) {
    const url = URL.parse(text);
    host = url?.hostname;
    path = url?.pathname;
  } else [, host, path] = SHORT_FORM.exec(text) ?? [];
  const name = host?.toLowerCase().replace(/^\[|\]$/g, '');
  const place = path
    ?.replaceAll('\\', '/')
    .replace(/^\/+|\/+$/g, '')
    .replace(/\.git$/i, '')
    .toLowerCase();
  return name && place ? `${name}/${place}` : null;
}
