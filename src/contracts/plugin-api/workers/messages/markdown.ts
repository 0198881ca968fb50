/** What the previews ask and tell a plugin's Markdown rules. The answers are broker calls. */
import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { PLUGIN_MARKDOWN_AST_LIMITS, PLUGIN_MARKDOWN_BATCH_LIMITS } from '../../views/markdown/limits.ts';
import { isPluginMarkdownLocalName as ruleId } from '../../views/markdown/rules.ts';
import { isBoolean, isIdentifier as requestId, isPluginViewPath } from '../argument-primitives/primitives.ts';
import { either, listOf, oneOf, recordOf, shape, text, wholeNumber } from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { fromHost, message } from './row.ts';

const region = shape({ from: wholeNumber(), to: wholeNumber() });
const key = text(1, 512);
const sourceRevision = wholeNumber();
const attribute = text(0, PLUGIN_WORKER_LIMITS.stringLength);

export const markdown = {
  /** A click on an element that the plugin's markup marked, with its data attributes. */
  'document-action': fromHost(
    message({ action: attribute, data: recordOf(attribute, attribute, PLUGIN_WORKER_LIMITS.arrayLength) }),
  ),
  'markdown-transform': fromHost(
    message({
      requestId,
      ruleId,
      /** Empty for the text of a view. */
      path: either(oneOf(''), isPluginViewPath),
      /** For "resource.readRange", inside the regions. */
      source: isPluginOpaqueRef,
      regions: listOf(region, 1, PLUGIN_MARKDOWN_AST_LIMITS.sourceBytes),
      revision: wholeNumber(1),
      batchIndex: wholeNumber(0, PLUGIN_MARKDOWN_AST_LIMITS.batches - 1),
      deadlineMs: wholeNumber(1, PLUGIN_MARKDOWN_BATCH_LIMITS.groupMs),
    }),
  ),
  'markdown-preview': fromHost(message({ requestId, ruleId, previewKey: key, anchor: region, sourceRevision })),
  'markdown-task-toggle': fromHost(message({ ruleId, taskKey: key, checked: isBoolean, sourceRevision })),
};
