/** What the preview shows of an API description: names and texts, no resolved reference and no whole schema. */

export const API_METHODS = ['get', 'post', 'put', 'patch', 'delete', 'head', 'options', 'trace'] as const;
export type ApiMethod = (typeof API_METHODS)[number];

export interface ApiParameter {
  readonly name: string;
  readonly location: string;
  readonly required: boolean;
  readonly type: string;
  readonly description: string;
}

export interface ApiResponse {
  /** As written: "200", "default", "4XX". */
  readonly status: string;
  readonly description: string;
  readonly types: readonly string[];
}

export interface ApiOperation {
  readonly method: ApiMethod;
  readonly path: string;
  readonly summary: string;
  readonly description: string;
  readonly deprecated: boolean;
  readonly parameters: readonly ApiParameter[];
  readonly bodyTypes: readonly string[];
  readonly bodyRequired: boolean;
  readonly responses: readonly ApiResponse[];
}

export interface ApiSchema {
  readonly name: string;
  readonly type: string;
  readonly properties: readonly string[];
}

export interface ApiModel {
  readonly title: string;
  readonly version: string;
  readonly description: string;
  readonly dialect: string;
  readonly servers: readonly string[];
  /** The operations without a tag stand last, under the empty one. */
  readonly groups: readonly { readonly tag: string; readonly operations: readonly ApiOperation[] }[];
  readonly schemas: readonly ApiSchema[];
  /** One with several tags counts once. */
  readonly operationCount: number;
}
