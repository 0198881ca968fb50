/*
 * Connects the visual op of a view's surface to a ViewVisuals made for that surface. Mounting a
 * view joins a widget whose op claims the node and then applies the props, while its release and
 * dispose close the sessions. In the other direction, what a mount needs, such as the stage hold,
 * the loading bar or the post of an event, becomes a call on the surface or its ports.
 */
import type { ViewHostFacet } from '../host/contract.ts';
import type { SurfaceWidget, ViewSurface } from '../surface/contract.ts';
import { hasFloatingSurface } from '../surface/floating-surfaces.ts';
import { viewStageOf } from '../surface/initial-presentation.ts';
import { createLoadingBar } from '../view-states.ts';
import type { VisualSessionPort } from './contract.ts';
import { ViewVisuals } from './view-visuals.ts';

/** Gives each of a plugin's views its visual nodes. */
export function createViewVisuals(sessions: VisualSessionPort): ViewHostFacet {
  return { mounted: (surface) => void surface.join(createVisualNodes(surface, sessions)) };
}

function createVisualNodes(surface: ViewSurface, host: VisualSessionPort): SurfaceWidget {
  const { root, ports } = surface;
  const visuals = new ViewVisuals({
    host,
    viewId: ports.viewId,
    contentRoot: root,
    isCovered: (element) => hasFloatingSurface(root.ownerDocument, element),
    holdStage: () => viewStageOf(root)?.hold(),
    holdLoading(element) {
      // While the view is staged, its own bar stands for the visual too.
      const bar = viewStageOf(root) ? undefined : element.appendChild(createLoadingBar());
      return () => bar?.remove();
    },
    // Read at each event and not at mounting, so a listener declared after the visual still
    // counts.
    appliedSlots: (nodeId) => surface.listenerOptions(nodeId, 'visual')?.actionSlots,
    post(nodeId, data, slots) {
      if (surface.listening(nodeId, 'visual')) ports.post(nodeId, 'visual', data, slots);
    },
    report: (nodeId, code, detail) =>
      ports.onViolation(`${ports.pluginId}/${ports.viewId}: visual ${nodeId}: ${code} (${detail})`),
  });
  const widget: SurfaceWidget = {
    ops: {
      *visual({ id, props }) {
        // Null props take the visual off a node that itself stays.
        if (props === null) return visuals.close(id);
        yield* surface.claim(id, widget);
        visuals.apply(id, surface.element(id), props);
      },
    },
    release: (nodeId) => visuals.close(nodeId),
    dispose: () => visuals.dispose(),
  };
  return widget;
}
