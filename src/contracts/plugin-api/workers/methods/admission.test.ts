/*
 * Holds the broker's method policies against expectations written down separately. One test tries
 * every set of capabilities that a "standard" plugin can declare and looks for methods served
 * without what they need. The next declares everything and looks for methods wrongly refused. The
 * last compares deadlines with the longest waits inside the calls.
 */
import { expect, test } from 'vitest';
import { PLUGIN_DIALOG_WAIT_TIMEOUT_MS } from '../../contracts/action-slots.ts';
import { PLUGIN_SERVICE_CALL_TOTAL_MS } from '../../contracts/service-names.ts';
import { PLUGIN_CAPABILITIES, pluginWorkerCapabilitiesFor } from '../../packages/capabilities.ts';
import {
  PLUGIN_WORKER_BROKER_METHODS as METHODS,
  PLUGIN_WORKER_METHOD_POLICY,
  pluginBrokerCallPolicy,
  pluginWorkerMethodServed,
} from './table.ts';

const FILES = ['files', 'files-private', 'files-workspace', 'files-picked'];
/**
 * Private or picked files alone don't open the methods that act on the project.
 */
const PROJECT_FILES = ['files', 'files-workspace'];
/**
 * No capability is in an empty list, so this need is never met and serving such a method at all
 * counts as wrong.
 */
const NEVER: string[] = [];

/** Said apart from the table: one capability of each list must be declared before a "standard" plugin gets this. */
const NEEDS: readonly (readonly [methods: RegExp, oneOf: readonly string[]])[] = [
  [/^git\./, NEVER],
  [/^agents\.(?:invoke|admit|attempt|ledger|gateway|automations|\w+Registry|tasks\.execute)/, NEVER],
  [/^terminal\.launchPrepared$/, NEVER],
  [/^fs\.|^workspace\.(?:locate|sqliteIn|notebookIn)$|^documents\.pdf\.|^view\.loadImage$/, FILES],
  [/^storage\.getDataRoot$/, ['files', 'files-private']],
  [/^editor\.(?:watch|replace|register|set)|^problems\.(?:all|for)$|^tabs\.reconcile/, PROJECT_FILES],
  [/^(?:exec|native)\.|^terminal\.(?:open|run|launch)|^workspace\.notebookIn$/, ['exec']],
  [/^(?:process|sidecar)\./, ['service']],
  [/^http\.|^secrets\.testDraft$/, ['http']],
  [/^secrets\.|^storage\.txSecret/, ['secrets']],
  [/^tunnels\./, ['network-tunnel']],
  [/^hostservice\.|HostService$/, ['host-service']],
];

test('with no subset of the capabilities is a "standard" plugin served what is product-only or undeclared', () => {
  const standard = pluginWorkerCapabilitiesFor('standard');
  // They can be declared as optional ones, which no manifest rule refuses.
  const productOnly = PLUGIN_CAPABILITIES.filter((name) => !standard.includes(name));
  // Each number's bits choose a subset: with three capabilities, 5 is binary 101 and takes the
  // first and the third. Every subset is tried with and without the product-only names, so three
  // capabilities would give 16 lists.
  const subsets = Array.from({ length: 2 ** standard.length }, (_, bits) =>
    standard.filter((_name, place) => bits & (1 << place)),
  ).flatMap((subset) => [subset, [...subset, ...productOnly]]);

  // The needs from both sources add up. `workspace.notebookIn` matches two patterns, so it needs a
  // file capability and `exec` together. A product-only name never meets a need, even when it is
  // declared.
  const wronglyServed = METHODS.filter((method) => {
    const { capability, also = [] } = PLUGIN_WORKER_METHOD_POLICY[method]!;
    const ownNeeds = [capability ?? [], also].flat().map((name) => (name.startsWith('files') ? FILES : [name]));
    const needs = [...NEEDS.filter(([methods]) => methods.test(method)).map(([, oneOf]) => oneOf), ...ownNeeds];
    return subsets.some(
      (declared) =>
        pluginWorkerMethodServed(method, 'standard', declared) &&
        !needs.every((oneOf) => declared.some((name) => oneOf.includes(name) && standard.includes(name))),
    );
  });
  expect(wronglyServed).toEqual([]);
  // A pattern that no longer matches any method would check nothing, so it fails here.
  expect(NEEDS.filter(([methods]) => !METHODS.some((method) => methods.test(method)))).toEqual([]);
}, 60_000);

test('a plugin that declares everything is served every method that its tier may have', () => {
  const refused = (tier: 'standard' | 'product') =>
    METHODS.filter((method) => !pluginWorkerMethodServed(method, tier, PLUGIN_CAPABILITIES));
  expect(refused('product')).toEqual([]);
  // Other families may hold methods that this tier is refused, so only these are required to be
  // complete.
  expect(refused('standard').filter((method) => /^(?:fs|http|exec|editor|ui|services)\./.test(method))).toEqual([]);
});

test.each([
  ['ui.pick', PLUGIN_DIALOG_WAIT_TIMEOUT_MS],
  ['tunnels.start', PLUGIN_DIALOG_WAIT_TIMEOUT_MS],
  ['services.call', PLUGIN_SERVICE_CALL_TOTAL_MS],
  ['textStream.waitReady', 30_000],
  ['process.sidecarCall', 60_000],
  ['http.request', 120_000],
  ['native.run', 900_000],
])('the deadline of %s leaves its own longest wait time to end', (method, longest) => {
  // Strictly greater, so that the inner wait ends first. A method without a policy gives
  // undefined, which fails as well.
  expect(pluginBrokerCallPolicy(method)?.deadlineMs).toBeGreaterThan(longest);
});
