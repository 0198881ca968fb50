import { Compartment, EditorState, Facet, type Extension } from '@codemirror/state';

/**
 * An extension that takes a value only while it is built. Once the value has changed, every open editor gets it anew
 * with its next transaction: a change of the settings brings one to each.
 */
export function builtFrom<Value>(current: () => Value, build: (value: Value) => Extension): Extension {
  const place = new Compartment();
  const built = Facet.define<Value>();
  const make = (): Extension => {
    const value = current();
    return [built.of(value), build(value)];
  };
  return [
    place.of(make()),
    EditorState.transactionExtender.of(({ startState }) =>
      startState.facet(built)[0] === current() ? null : { effects: place.reconfigure(make()) },
    ),
  ];
}
