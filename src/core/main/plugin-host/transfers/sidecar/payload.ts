/*
 * Puts the local URLs of a transfer's slots into the JSON body of a request, parsing it so that
 * numbers keep their written form and refusing anything that does not fit.
 */
import { isKeptNumber, parseJsonKeepingNumbers } from '#contracts/shared/json/kept-numbers.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { TransferBinding } from './contract.ts';
import { PluginTransferError } from './errors.ts';

const CREDIT_URL = /^http:\/\/127\.0\.0\.1:\d{1,5}\/[0-9a-f]{48}$/;

export function isTransferCreditUrl(value: unknown): value is string {
  return typeof value === 'string' && CREDIT_URL.test(value);
}

/**
 * A kept number can be an object too, so it is ruled out before the value is treated as a record.
 */
function recordIn(value: unknown): Readonly<Record<string, unknown>> | null {
  return isRecord(value) && !isKeptNumber(value) ? value : null;
}

function requestOf(body: unknown): Readonly<Record<string, unknown>> | null {
  try {
    return typeof body === 'string' ? recordIn(parseJsonKeepingNumbers(body)) : null;
  } catch {
    return null;
  }
}

/** Writes each slot's URL into the request's payload. Every other byte of its values stays as it is. */
export function fillTransferPayload(
  binding: Pick<TransferBinding, 'slots'>,
  body: unknown,
  urls: Readonly<Record<string, string>>,
  told?: Set<string>,
): string {
  const request = requestOf(body);
  const given = recordIn(request?.['payload']);
  if (!request || !given) throw new PluginTransferError('invalid', 'a transfer needs a JSON payload');
  const payload: Record<string, unknown> = { ...given };
  for (const { field } of binding.slots) {
    // This also refuses two slots with the same field, since the first one has already been
    // written into the copy.
    if (Object.hasOwn(payload, field)) {
      throw new PluginTransferError('fieldTaken', `the payload already has ${field}`);
    }
    // Looks at own properties only, so a field named like an inherited member does not pick that
    // up.
    const url = Object.hasOwn(urls, field) ? urls[field] : undefined;
    if (!isTransferCreditUrl(url)) throw new PluginTransferError('invalid', 'the transfer credit URL is missing');
    payload[field] = url;
    told?.add(url);
  }
  return JSON.stringify({ ...request, payload });
}
