/*
 * Routes the snapshot, export, stream, line-reading and waiting methods to the objects in its
 * ports. Opening calls, snapshots and exports pass their answer through the minting port before it
 * leaves; reads, stats and closes hand their result straight back. The line methods take the owner
 * and installation ids out of the actor, while the others pass the actor whole.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginResourceEffects } from '../effects.ts';
import { waitForHeldTextStreams } from '../streams/readiness.ts';
import type { PluginTextStreamRegistry } from '../streams/registry.ts';
import type { PluginTargetEffects } from '../targets/effects.ts';
import type { PluginResourceTextIndexes } from '../text/indexes.ts';
import { binderOf, type PluginMethodBinder } from './binder.ts';

export interface PluginResourceBindingPorts {
  readonly effects: PluginResourceEffects;
  readonly targetEffects: PluginTargetEffects;
  readonly lines: PluginResourceTextIndexes;
  readonly streams: PluginTextStreamRegistry;
  /** Notes the fresh ref in an answer, to be released should the answer never reach the worker. */
  readonly minted: <Answer extends object>(answer: Answer, ref: PluginRef) => Answer;
}

/** The methods on snapshots, and the wait for several text streams. "resource.close" goes through the window. */
export function bindMainPluginResources(ports: PluginResourceBindingPorts): PluginMethodBinder {
  const { effects, targetEffects, lines, streams, minted } = ports;
  // Here the ref is the whole answer, so it is given both as the answer and as the ref to note.
  const fresh = (ref: PluginRef): PluginRef => minted(ref, ref);
  // openStream yields its ref directly and is wrapped at once, whereas snapshots and exports are
  // promises and are noted only when they resolve. Export also swaps its arguments: the worker
  // sends the resource first, the effect takes the target first.
  return binderOf({
    'resource.snapshot': (actor, [root, location]) => effects.snapshot(actor, root, location).then(fresh),
    'resource.snapshotPicked': (actor, [picked]) => targetEffects.snapshotPicked(actor, picked).then(fresh),
    'resource.writeInto': (actor, [resource, root, location, policy]) =>
      effects.writeInto(actor, resource, root, location, policy),
    'resource.export': (actor, [resource, target]) => targetEffects.exportResource(actor, target, resource).then(fresh),
    'resource.stat': (actor, [resource]) => effects.stat(actor, resource),
    'resource.readText': (actor, [resource]) => effects.readText(actor, resource),
    'resource.openStream': (actor, [resource]) => fresh(effects.openStream(actor, resource)),
    'resource.readStream': (actor, [stream]) => effects.readStream(actor, stream),
    'resource.closeStream': (actor, [stream]) => effects.closeStream(actor, stream),
    // The answer is an object that carries the stream ref beside other facts, so fresh does not
    // fit: the object is returned and only its stream is noted.
    async 'resource.openLines'({ ownerId, installationId }, [resource]) {
      const opened = await lines.open(ownerId, installationId, resource);
      return minted(opened, opened.stream);
    },
    'resource.readLines': ({ ownerId, installationId }, [reader, start, count]) =>
      lines.lines(ownerId, installationId, reader, start, count),
    'resource.closeLines': ({ ownerId, installationId }, [reader]) => lines.close(ownerId, installationId, reader),
    'textStream.waitReady': (actor, [refs, cursors, timeoutMs]) =>
      waitForHeldTextStreams(streams, actor, refs, cursors, timeoutMs),
  });
}
