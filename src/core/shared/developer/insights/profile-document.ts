/** The one model of a profile, whatever wrote it. It crosses from a worker, so it is plain data. */

export interface ProfileFrame {
  readonly name: string;
  /** Empty when there is none. */
  readonly file: string;
  /** Both count from one; 0 when there is none. */
  readonly line: number;
  readonly column: number;
}

export interface ProfileSample {
  /** Indexes of frames, from the outermost caller to the leaf. */
  readonly stack: readonly number[];
  readonly weight: number;
}

export interface ProfileFunctionRow extends ProfileFrame {
  readonly frame: number;
  readonly self: number;
  readonly total: number;
}

export interface ProfileTreeNode {
  /** -1 at the root. */
  readonly frame: number;
  readonly self: number;
  readonly total: number;
  readonly children: readonly ProfileTreeNode[];
}

export interface ProfilePresentation {
  readonly functions: readonly ProfileFunctionRow[];
  readonly top: ProfileTreeNode;
  readonly bottom: ProfileTreeNode;
  readonly heavy: ProfileTreeNode;
}

export interface SampledProfile {
  readonly kind: 'samples';
  readonly unit: string;
  readonly frames: readonly ProfileFrame[];
  readonly samples: readonly ProfileSample[];
  /** How many samples had more calls than a stack may keep. */
  readonly cutStacks?: number;
  /** Only on what the parser's worker answers. */
  presentation?: ProfilePresentation;
}

export interface HeapNode {
  readonly id: number;
  readonly name: string;
  readonly shallow: number;
  retained: number;
  /** The id of its first retainer, or of its caller. */
  parent: number | null;
}

export interface HeapConstructorGroup {
  readonly name: string;
  readonly count: number;
  readonly shallow: number;
  /** An object inside another one of the same name counts once. */
  readonly retained: number;
  readonly nodeIds: readonly number[];
}

export interface HeapProfile {
  readonly kind: 'heap';
  readonly retention: 'strong-edges' | 'allocation-stack';
  readonly nodes: readonly HeapNode[];
  /** The largest retained size first. */
  readonly constructors: readonly HeapConstructorGroup[];
}

export type ProfileDocument = SampledProfile | HeapProfile;
export type ProfileCost = 'total' | 'self';

export interface ProfileParseRequest {
  readonly path: string;
  readonly bytes: ArrayBuffer;
}

export type ProfileParseAnswer =
  | { readonly ok: true; readonly document: ProfileDocument }
  | { readonly ok: false; readonly reason: string };
