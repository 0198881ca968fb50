/*
 * Starts the renderer application with the product's own choices laid over the empty product
 * options. Markdown pregrants and native output rows do not go in raw: each list passes through a
 * function of its own first.
 */
import { pluginMarkdownProductPregrants } from '#contracts/plugin-api/views/markdown/pipeline-bindings.ts';
import { PRODUCT_POLICY } from '#contracts/shared/product/policy.ts';
import { startRendererApplication } from '#core/renderer/bootstrap/start.ts';
import { EMPTY_RENDERER_PRODUCT_OPTIONS } from '#core/renderer/bootstrap/product-options.ts';
import { admitPluginNativeOutputCatalogue } from '#core/shared/plugin-api/native/output-catalogue.ts';
import { composeCompatibilitySettings } from './compatibility-settings.ts';
import { PRODUCT_NATIVE_OUTPUT_CATALOGUE } from '../shared/native-catalogues.ts';
import { PRODUCT_MARKDOWN_PREGRANTS } from '../shared/markdown-pregrants.ts';

// The spread comes first, so the members below replace its empty ones; placed last, it could set
// them back.
void startRendererApplication({
  ...EMPTY_RENDERER_PRODUCT_OPTIONS,
  policy: {
    panels: { left: PRODUCT_POLICY.panels.leftPanelOrder, right: PRODUCT_POLICY.panels.panelOrder },
    hostFacets: PRODUCT_POLICY.hostFacets,
  },
  markdownPregrants: pluginMarkdownProductPregrants(PRODUCT_MARKDOWN_PREGRANTS),
  features: [composeCompatibilitySettings],
  nativeOutputCatalogue: admitPluginNativeOutputCatalogue(PRODUCT_NATIVE_OUTPUT_CATALOGUE),
});
