/*
 * Checks the product's action rows against the catalogue parser and the list of commands.
 */
import { expect, test } from 'vitest';
import {
  HOST_ACTION_CATALOGUE_FORMAT,
  parseTrustedHostActionCatalogue,
} from '#contracts/plugin-api/agents/host-action-catalogue.ts';
import { IDE_ASSISTANT_COMMANDS } from '#contracts/plugin-api/agents/ide-assistants.ts';
import { PRODUCT_IDE_ACTION_CONTRIBUTIONS } from './ide-actions.ts';

test("a window accepts the product's actions, and exactly one serves each command", () => {
  const catalogue = {
    format: HOST_ACTION_CATALOGUE_FORMAT,
    provider: 'own',
    actions: PRODUCT_IDE_ACTION_CONTRIBUTIONS,
  };
  // The rows go through JSON text, so a member that JSON cannot carry would be missing here.
  const { actions } = parseTrustedHostActionCatalogue(JSON.stringify(catalogue));
  // Order counts too: rows must stand as their commands do.
  expect(actions.flatMap(({ config }) => config?.commands ?? [])).toEqual(IDE_ASSISTANT_COMMANDS);
});
