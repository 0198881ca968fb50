/*
 * Checks the planning of a run from the active file's path, one row for each case, without a
 * workspace on disk.
 */
import { expect, test } from 'vitest';
import type { DeveloperEnvironmentSnapshot } from '#contracts/shared/developer/environment.ts';
import { planRunPreset, type RunPresetInputs } from './run-preset.ts';

/**
 * Node and Go are the selected toolchains, so the Python and Java rows show what a missing one
 * gives.
 */
const languages = ['node', 'go'].map((language) => ({ language, bindingId: language }));
const snapshot = { workspaceId: 'w', generation: 1, languages } as unknown as DeveloperEnvironmentSnapshot;

test.each<[string, Partial<RunPresetInputs>, object]>([
  ['cmd\\x\\a.go', { goModFiles: ['go.mod', 'cmd/go.mod'] }, { kind: 'go-run', moduleDir: 'cmd' }],
  ['cmd/a.go', { goModFiles: ['go.mod'] }, { kind: 'go-run', moduleDir: '' }],
  ['a.go', { goModFiles: ['cmd/go.mod'] }, { reason: 'go-module-missing' }],
  ['a.tsx', { projectRunners: { tsx: true, tsNode: true } }, { runner: 'tsx', bindingRef: { bindingId: 'node' } }],
  ['a.jsx', {}, { reason: 'ts-runner-missing' }],
  ['a.MTS', {}, { kind: 'node-file' }],
  ['a.py', {}, { reason: 'python-not-selected', toolchain: 'python' }],
  ['a.kt', {}, { reason: 'java-not-selected', toolchain: 'java' }],
  ['a.cpp', { snapshot: null }, { kind: 'language-run', bindingRef: null, mode: 'file' }],
  ['a.js/notes', {}, { reason: 'unsupported-extension', toolchain: null }],
])('%s with %j is planned as %j', (activeFile, inputs, expected) => {
  // The row's inputs are spread last, which lets the C++ row replace the snapshot with null.
  // `toMatchObject` compares just the fields that a row names.
  expect(planRunPreset({ activeFile, snapshot, ...inputs })).toMatchObject(expected);
});
