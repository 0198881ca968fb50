/** Switching on a declared Markdown rule, and answering what the window asks it. The preview judges the content. */
import { PLUGIN_MARKDOWN_AST_LIMITS, PLUGIN_MARKDOWN_STAGING_LIMITS } from '../../views/markdown/limits.ts';
import { isPluginMarkdownLocalName } from '../../views/markdown/rules.ts';
import { PLUGIN_MARKDOWN_STAGED_MIME_TYPES } from '../../views/markdown/staged-resource.ts';
import { isIdentifier, isRecord } from '../argument-primitives/primitives.ts';
import { argumentList, nullable, oneOf, text, wholeNumber } from '../argument-primitives/shapes.ts';
import { isPluginWorkerRpcList } from '../values.ts';
import { method } from './row.ts';

const ruleAlone = argumentList(isPluginMarkdownLocalName);
const batchIndex = wholeNumber(0, PLUGIN_MARKDOWN_AST_LIMITS.batches - 1);
const imageBase64 = text(1, Math.ceil(PLUGIN_MARKDOWN_STAGING_LIMITS.bytes / 3) * 4);

export const markdown = {
  'markdown.registerTransform': method({ args: ruleAlone }),
  'markdown.bindPreview': method({ args: ruleAlone }),
  'markdown.bindTaskToggle': method({ args: ruleAlone }),
  /** The request, the batch, and its patches; null when the rule failed. */
  'markdown.transformResult': method({ args: argumentList(isIdentifier, batchIndex, nullable(isPluginWorkerRpcList)) }),
  'markdown.previewResult': method({ args: argumentList(isIdentifier, nullable(isRecord)) }),
  /** While a transform is unanswered: an image for its patches. Answers the `resource` of an image node. */
  'markdown.stageResource': method({
    args: argumentList(isIdentifier, oneOf(...PLUGIN_MARKDOWN_STAGED_MIME_TYPES), imageBase64),
  }),
};
