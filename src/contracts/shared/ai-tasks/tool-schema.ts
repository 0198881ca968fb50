/**
 * Holding data to the part of JSON Schema in which tools and actions describe it. Unknown keywords are ignored. For a
 * schema that must be closed and can't be slow, use the plugin contracts' value schema.
 */
import { canonicalJson2 } from '../json/canonical.ts';
import { isRecord } from '../records/members.ts';

type Schema = Readonly<Record<string, unknown>>;

/**
 * Every keyword present must hold, and the combining ones run this same function on the same value
 * with each part.
 */
export function matchesPluginToolSchema(value: unknown, schema: unknown): boolean {
  // `true` accepts any value and `false` none. Anything else that is not a record refuses, so a
  // damaged part of a schema never lets a value through.
  if (typeof schema === 'boolean') return schema;
  if (!isRecord(schema)) return false;
  const { allOf, anyOf, oneOf, type } = schema;
  const matches = (part: unknown): boolean => matchesPluginToolSchema(value, part);
  if (Array.isArray(schema['enum']) && !schema['enum'].some((member) => isSameJson(value, member))) return false;
  // The presence of `const` is tested, not its value, because null is a constant like any other.
  if (Object.hasOwn(schema, 'const') && !isSameJson(value, schema['const'])) return false;
  if (Array.isArray(allOf) && !allOf.every(matches)) return false;
  if (Array.isArray(anyOf) && !anyOf.some(matches)) return false;
  // Exactly one part may match: 5 against an integer part and a number part matches both and is
  // refused.
  if (Array.isArray(oneOf) && oneOf.filter(matches).length !== 1) return false;
  const types: readonly unknown[] = Array.isArray(type) ? type : type === undefined ? [] : [type];
  // Bounds, lengths and members are read only under a type name. With several names, one match is
  // enough.
  return types.length === 0 || types.some((name) => matchesPluginToolSchemaType(value, name, schema));
}

function isSameJson(left: unknown, right: unknown): boolean {
  // Two separate records are never identical, so their canonical texts are compared.
  return left === right || canonicalJson2(left) === canonicalJson2(right);
}

export function matchesPluginToolSchemaType(value: unknown, type: unknown, schema: Schema): boolean {
  switch (type) {
    case 'null':
      return value === null;
    case 'boolean':
      return typeof value === 'boolean';
    case 'integer':
      // `isSafeInteger` converts nothing: '1' and 1.5 fail, and so does 2 ** 53, which a double
      // can't tell from its neighbour.
      return Number.isSafeInteger(value) && numberBounds(value as number, schema);
    case 'number':
      return typeof value === 'number' && Number.isFinite(value) && numberBounds(value, schema);
    case 'string':
      return typeof value === 'string' && isLengthWithin(value, schema, 'Length') && matchesPattern(value, schema);
    case 'array':
      // Without `items` any member will do, and an empty list passes whatever `items` says.
      return (
        Array.isArray(value) &&
        isLengthWithin(value, schema, 'Items') &&
        (schema['items'] === undefined || value.every((item) => matchesPluginToolSchema(item, schema['items'])))
      );
    case 'object':
      return isRecord(value) && matchesMembers(value, schema);
    default:
      return false;
  }
}

export function numberBounds(value: number, schema: Schema): boolean {
  // A bound that is not a number is ignored. With `minimum` 1 and `exclusiveMaximum` 5, 1 passes
  // and 5 does not.
  const { minimum, maximum, exclusiveMinimum, exclusiveMaximum } = schema;
  return (
    !(typeof minimum === 'number' && value < minimum) &&
    !(typeof maximum === 'number' && value > maximum) &&
    !(typeof exclusiveMinimum === 'number' && value <= exclusiveMinimum) &&
    !(typeof exclusiveMaximum === 'number' && value >= exclusiveMaximum)
  );
}

/**
 * `of` completes the keyword: 'Items' reads `minItems` and `maxItems`. Both ends are allowed.
 */
function isLengthWithin({ length }: { readonly length: number }, schema: Schema, of: 'Length' | 'Items'): boolean {
  return numberBounds(length, { minimum: schema[`min${of}`], maximum: schema[`max${of}`] });
}

function matchesPattern(value: string, { pattern }: Schema): boolean {
  if (typeof pattern !== 'string') return true;
  try {
    // The pattern may match anywhere: 'b' accepts 'abc' unless it is anchored. One that does not
    // compile throws here and so refuses every text.
    return new RegExp(pattern).test(value);
  } catch {
    return false;
  }
}

function matchesMembers(value: Schema, { required, properties, additionalProperties }: Schema): boolean {
  // Only own members count, so an inherited `toString` does not satisfy a required name.
  if (Array.isArray(required) && !required.every((name) => typeof name === 'string' && Object.hasOwn(value, name))) {
    return false;
  }
  const named = isRecord(properties) ? properties : {};
  return Object.entries(value).every(([name, member]) => {
    // A named property is held to its own schema only; `additionalProperties` applies to the rest.
    // There a record is a schema, and of other values just `false` refuses.
    if (Object.hasOwn(named, name)) return matchesPluginToolSchema(member, named[name]);
    if (isRecord(additionalProperties)) return matchesPluginToolSchema(member, additionalProperties);
    return additionalProperties !== false;
  });
}
