/*
 * Checks who hears an event when listeners throw, join during an emit or register twice, and where
 * their errors go. The emitter closes through the scope that owns it, so disposing the scope ends
 * both.
 */
import { expect, test } from 'vitest';
import { createResourceScope } from './resource-scope.ts';
import { ScopedEventEmitter } from './scoped-event-emitter.ts';

test('every listener of the moment hears an event, whatever another one throws', async () => {
  const scope = createResourceScope('renderer:test');
  const emitter = new ScopedEventEmitter<string>(scope);
  const heard: string[] = [];
  const late = (text: string): void => void heard.push(`late ${text}`);
  // `emit` walks a copy of the listeners, so `late` misses 'one', during which it joins, and first
  // hears 'two'.
  const failing = emitter.listen(() => {
    emitter.listen(late);
    throw new Error('broken');
  });
  const listener = (text: string): void => void heard.push(text);
  const subscription = emitter.event(listener);
  // Listeners are kept in a set: the second registration adds nothing, 'one' is heard once, and
  // disposing `subscription` removes the only entry.
  emitter.listen(listener);

  expect(() => emitter.emit('one')).toThrow(
    expect.objectContaining({ message: 'Event listeners failed', errors: [new Error('broken')] }),
  );
  expect(heard).toEqual(['one']);

  failing.dispose();
  subscription.dispose();
  emitter.emit('two');
  expect(heard).toEqual(['one', 'late two']);

  await scope.dispose();
  // After closing, `emit` does nothing, while `listen` throws.
  emitter.emit('three');
  expect(heard).toHaveLength(2);
  expect(() => emitter.listen(listener)).toThrow("The event emitter of 'renderer:test' is closed");
});

test('an error handler takes the errors of listeners', async () => {
  const scope = createResourceScope('renderer:test');
  const errors: unknown[] = [];
  // With a handler, `emit` collects no failures and returns normally.
  const emitter = new ScopedEventEmitter<void>(scope, { onListenerError: (error) => errors.push(error) });
  emitter.listen(() => {
    throw new Error('broken');
  });
  emitter.emit();
  expect(errors).toEqual([new Error('broken')]);
  await scope.dispose();
});
