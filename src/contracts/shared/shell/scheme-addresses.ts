// The browser loads no address of an own scheme. "scheme://host/path" is therefore served as
// "https://host.scheme.invalid/path". Host code and messages know only the first form; code inside a page translates
// where it reads its own location or has the browser load something.

const OWN_ADDRESS = /^(?!(?:https?|wss?|file):)([a-z][a-z\d-]*):\/\/([^/?#:@\s]+)(?=$|[/?#])/;
const SERVED_ADDRESS = /^https:\/\/([^/?#:@\s]+)\.([a-z][a-z\d-]*)\.invalid(?=$|[/?#])/;

/** The address, or origin, under which a page can load one of an own scheme; any other unchanged. */
export function toServedUrl(url: string): string {
  return url.replace(OWN_ADDRESS, 'https://$2.$1.invalid');
}

/** The own scheme's address, or origin, behind one that a page sees; any other unchanged. */
export function toSchemeUrl(url: string): string {
  return url.replace(SERVED_ADDRESS, '$2://$1');
}
