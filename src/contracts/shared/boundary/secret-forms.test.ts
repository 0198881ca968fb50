import { expect, test } from 'vitest';
import { secretForms } from './secret-forms.ts';

const KEY = 'k3y/+"ü <é!Q8';
const pageText = (text: string): string => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
const base64 = (text: string): string => Buffer.from(text).toString('base64');

test.each([
  ['bare', KEY],
  ['with a scheme', `token ${KEY.replaceAll(' ', '')}`, KEY.replaceAll(' ', '')],
  ['as a login', `admin:${KEY}`],
  ['as the header of a login', `Basic ${base64(`admin:${KEY}`)}`],
  ['in an address', `postgres://admin:${encodeURIComponent(KEY)}@db.test/data`],
  ['in a query', `https://x.test/?region=eu-central-1&api_key=${encodeURIComponent(KEY)}`],
  ['as a cookie', `session=${encodeURIComponent(KEY)}`],
  ['as a connection', 'host=db.internal.test password="four words/and&more"', 'four words/and&more'],
  ['in a key file', JSON.stringify({ type: 'service_account', nested: [{ private_key: KEY }] })],
])('a secret that is kept %s is known in every form in which it comes back', (_name, kept, key = KEY) => {
  const forms = secretForms(kept);
  const said = [
    key,
    JSON.stringify({ key }),
    `?a=${encodeURIComponent(key)}`,
    String(new URLSearchParams({ key })),
    `Basic ${base64(`x:${key}`)}`,
    `Basic ${base64(`admin:${key}:1`)}`,
    Buffer.from(`me:${key}`).toString('base64url'),
    encodeURI(key),
    `/a/${encodeURIComponent(key).replaceAll('%2F', '/').replaceAll('!', '%21')}`,
    `<p>${pageText(key)}</p>`,
    `<p title="${pageText(key).replaceAll('"', '&#34;')}">`,
  ];
  expect(said.filter((text) => !forms.some((form) => text.includes(form)))).toEqual([]);
  expect(
    forms.filter((form) => 'the service_account of db.internal.test in eu-central-1 is ready'.includes(form)),
  ).toEqual([]);
});

test('a short part of a secret is not looked for', () => {
  expect(secretForms('admin:pw').filter((form) => Buffer.byteLength(form) < 8)).toEqual([]);
  expect(secretForms('pw')).toEqual(['pw']);
});
