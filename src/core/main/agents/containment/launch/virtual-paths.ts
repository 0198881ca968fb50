import type { ContainedView } from '../../../platform/containment/contract.ts';

export interface ContainedVirtualPaths extends ContainedView {
  /** Holds the folders of the runtime, by their index. */
  readonly runtime: string;
  /** Holds the sealed inputs, by their index. */
  readonly inputs: string;
}

const POSIX: ContainedVirtualPaths = Object.freeze({
  workspace: '/workspace',
  home: '/home',
  temp: '/tmp',
  runtime: '/runtime',
  inputs: '/inputs',
});

/** Without a drive, as its colon also parts the paths of a list. */
const WINDOWS: ContainedVirtualPaths = Object.freeze({
  workspace: '\\workspace',
  home: '\\home',
  temp: '\\temp',
  runtime: '\\runtime',
  inputs: '\\inputs',
});

/** The fixed names under which a contained program sees its folders. */
export function containedVirtualPaths(platform: NodeJS.Platform): ContainedVirtualPaths {
  return platform === 'win32' ? WINDOWS : POSIX;
}
