import { request } from './channel.ts';
import { record, text } from './checks.ts';

/** What came from an address. */
export interface WebAnswer {
  readonly ok: boolean;
  readonly base64?: string;
  readonly contentType?: string;
  /** Why there is nothing, for the person. */
  readonly error?: string;
}

const MAX_ADDRESS_LENGTH = 8_192;

export const webChannels = {
  /** Fetches what a person asked for, such as a picture of a document; without their cookies or logins. */
  httpRequestBinary: request<(request: { url: string }) => WebAnswer>('http:request-binary', [
    record({ url: text({ min: 1, max: MAX_ADDRESS_LENGTH }) }),
  ]),
};
