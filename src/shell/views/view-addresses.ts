import { randomBytes } from 'node:crypto';
import { toSchemeUrl, toServedUrl } from '#contracts/shared/shell/index.ts';

const ORIGIN = /^[a-z][a-z\d-]*:\/\/[^/?#]+/;

/** Each view has the hosts of own schemes under a label of its own, so that no two share an origin, or a process. */
export class ViewAddresses {
  readonly #label = `.${randomBytes(16).toString('hex')}`;

  /** Any address but one of an own scheme stays as it is. */
  toServed(url: string): string {
    return toServedUrl(url) === url ? url : toServedUrl(url.replace(ORIGIN, `$&${this.#label}`));
  }

  /** Any address that this view is not served under stays as it is. */
  toOwn(url: string): string {
    const own = toSchemeUrl(url);
    const origin = ORIGIN.exec(own)?.[0] ?? '';
    return origin.endsWith(this.#label) ? origin.slice(0, -this.#label.length) + own.slice(origin.length) : url;
  }
}
