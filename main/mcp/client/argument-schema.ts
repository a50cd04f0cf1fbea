/*
 * Compares the arguments of a tool call with the top level of the schema that the tool advertises,
 * and words a complaint when they don't match. Required names are checked first, then each
 * argument against its property's `enum`, `const` and `type`; the properties of nested objects
 * aren't looked into. The complaint carries a short shape of what was expected, which can also be
 * had on its own.
 */
import { isOneOf, isPlainObject, isString } from "../../../common/checks";

const TYPES = ["string", "number", "integer", "boolean", "object", "array", "null"];
const MAX_REQUIRED = 100;
const MAX_SHOWN = 24;

/** What is wrong with a call's arguments, as far as the top of the tool's schema tells. */
export function mcpArgumentProblem(
  args: Record<string, unknown>,
  schema: unknown,
): string | undefined {
  // A schema that is no object gives nothing to judge by, so the call passes.
  if (!isPlainObject(schema) || fits(args, schema)) return undefined;
  const shape = mcpArgumentShape(schema);
  const text = "MCP tool arguments did not match the advertised schema.";
  return shape === "" ? text : `${text} Expected ${shape}.`;
}

function fits(args: Record<string, unknown>, schema: Record<string, unknown>): boolean {
  // `Object.hasOwn` keeps inherited names such as `toString` from counting as given.
  if (!requiredNames(schema).every((name) => Object.hasOwn(args, name))) return false;
  const { properties, additionalProperties } = schema;
  if (!isPlainObject(properties)) return true;
  return Object.entries(args).every(([name, value]) => {
    if (!Object.hasOwn(properties, name)) return additionalProperties !== false;
    const property = properties[name];
    return !isPlainObject(property) || matchesProperty(value, property);
  });
}

function requiredNames({ required }: Record<string, unknown>): string[] {
  // A required name that can't be shown isn't demanded either; of the others, the first 100 count.
  return Array.isArray(required) ? required.filter(isShownName).slice(0, MAX_REQUIRED) : [];
}

function isShownName(value: unknown): value is string {
  return isString(value) && /^[\w.-]{1,64}$/.test(value);
}

function matchesProperty(value: unknown, property: Record<string, unknown>): boolean {
  const text = JSON.stringify(value);
  // Compared as JSON text, arrays and objects match by content, not by identity.
  const isSame = (other: unknown) => JSON.stringify(other) === text;
  if (Array.isArray(property.enum) && !property.enum.some(isSame)) return false;
  // Asks for the key, not the value, because a `const` of null is a real constraint.
  if (Object.hasOwn(property, "const") && !isSame(property.const)) return false;
  if (property.type === undefined) return true;
  const types = Array.isArray(property.type) ? property.type : [property.type];
  // One fitting type is enough: with `["integer", "null"]`, 2 and null pass while 1.5 fails.
  return types.some((type) => hasType(value, type));
}

function hasType(value: unknown, type: unknown): boolean {
  switch (type) {
    case "null":
      return value === null;
    case "array":
      return Array.isArray(value);
    case "object":
      return isPlainObject(value);
    case "integer":
      return Number.isInteger(value);
    case "number":
      return Number.isFinite(value);
    default:
      return (type === "string" || type === "boolean") && typeof value === type;
  }
}

/** Like `{issue:string!, limit:number}`; empty when the schema names no arguments. */
export function mcpArgumentShape(schema: unknown): string {
  if (!isPlainObject(schema) || !isPlainObject(schema.properties)) return "";
  const required = requiredNames(schema);
  // The cut to 24 comes before the filter, so a property that can't be shown still uses up a
  // place.
  const shown = Object.entries(schema.properties)
    .slice(0, MAX_SHOWN)
    .flatMap(([name, property]) =>
      isShownName(name) && isPlainObject(property)
        ? [`${name}:${typeName(property.type)}${required.includes(name) ? "!" : ""}`]
        : [],
    );
  return shown.length > 0 ? `{${shown.join(", ")}}` : "";
}

function typeName(type: unknown): string {
  const types = Array.isArray(type) ? type : [type];
  const known = types.filter((each) => isOneOf(each, TYPES)).slice(0, 3);
  // With no known type left the join is empty, and `value` takes its place.
  return known.join("|") || "value";
}
