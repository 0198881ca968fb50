/*
 * Checks how handles are minted, how a refusal code is spelled and how retention classes are
 * ordered.
 */
import { expect, test } from 'vitest';
import { isIdentifier } from '../workers/argument-primitives/primitives.ts';
import { isNarrowerPluginRefRetention, isPluginRefHandle, mintPluginRefHandle, pluginRefRefusalCode } from './refs.ts';

test('every minted handle is new, 32 bytes, a handle and an identifier', () => {
  const handles = Array.from({ length: 2000 }, mintPluginRefHandle);
  expect(new Set(handles).size).toBe(handles.length);
  // 32 bytes make 43 characters of unpadded base64url, and decoding shows that the swapped
  // characters and dropped padding lose nothing.
  const isSound = (handle: string) =>
    isPluginRefHandle(handle) && isIdentifier(handle) && Buffer.from(handle, 'base64url').length === 32;
  expect(handles.filter((handle) => !isSound(handle))).toEqual([]);
});

test('a kind has one refusal code, and a ref may only be held for less long', () => {
  expect(pluginRefRefusalCode('AgentAutomationLeaseRef')).toBe('invalid_agent_automation_lease_ref');
  // The classes stand at call 0, view 1, document 2, plugin 3: against view, 0 and the equal 1
  // pass, 3 fails.
  expect((['call', 'view', 'plugin'] as const).map((next) => isNarrowerPluginRefRetention(next, 'view'))).toEqual([
    true,
    true,
    false,
  ]);
});
