import { isPlainObject } from "../../../common/checks";
import { choosesParts, includesSensitiveThing, isSensitivePart } from "./tool-words";

const MAX_DEPTH = 6;
const MAX_ARGUMENTS = 800;
const MAX_ALTERNATIVES = 12;
/** Names of arguments may hold dots. */
const STEP = "\0";

/** One argument that a tool's input schema declares, at any depth. */
interface SchemaArgument {
  name: string;
  /** From the top, joined with `STEP`; "[]" stands behind the name of a list that is walked through. */
  path: string;
  /** Several types are joined with "|"; empty when there is none. */
  type: string;
  description: string;
  enumValues: string[];
  required: boolean;
}

interface SchemaWalk {
  found: SchemaArgument[];
  /** There are more, and nobody knows what they ask for. */
  isCut: boolean;
}

function walkSchema(schema: unknown): SchemaWalk {
  const walk: SchemaWalk = { found: [], isCut: false };
  const { found } = walk;

  function visit(node: unknown, depth: number, path: string) {
    if (!isPlainObject(node) || depth > MAX_DEPTH || walk.isCut) return;
    const required = new Set(Array.isArray(node.required) ? node.required : []);
    const properties = isPlainObject(node.properties) ? node.properties : {};
    for (const [name, value] of Object.entries(properties)) {
      if (found.length >= MAX_ARGUMENTS) walk.isCut = true;
      if (walk.isCut) return;
      const child = isPlainObject(value) ? value : {};
      const place = path === "" ? name : path + STEP + name;
      found.push(describeArgument(name, place, child, required.has(name)));
      visit(child, depth + 1, place);
      if (isPlainObject(child.items)) visit(child.items, depth + 1, `${place}[]`);
      for (const kind of ["oneOf", "anyOf", "allOf"]) {
        const options = child[kind];
        if (!Array.isArray(options)) continue;
        for (const option of options.slice(0, MAX_ALTERNATIVES)) visit(option, depth + 1, place);
      }
    }
  }

  visit(schema, 1, "");
  return walk;
}

function describeArgument(
  name: string,
  place: string,
  schema: Record<string, unknown>,
  required: boolean,
): SchemaArgument {
  const { type, description, items } = schema;
  const ofItems = isPlainObject(items) ? texts(items.enum) : [];
  return {
    name,
    path: ofItems.length > 0 ? `${place}[]` : place,
    type: Array.isArray(type) ? texts(type).join("|") : typeof type === "string" ? type : "",
    description: typeof description === "string" ? description : "",
    enumValues: [...texts(schema.enum), ...ofItems],
    required,
  };
}

function texts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((each) => typeof each === "string") : [];
}

/** An argument by which a call can ask for more than the tool's name promises. */
interface SensitiveArgument {
  path: string;
  /** What asks for it; any value but false when left out. */
  values?: string[];
}

function sensitiveArgument({
  name,
  path,
  type,
  enumValues,
}: Pick<SchemaArgument, "name" | "path" | "type" | "enumValues">): SensitiveArgument | undefined {
  if (type === "boolean" && includesSensitiveThing(name)) return { path };
  const values = choosesParts(name) ? enumValues.filter(isSensitivePart) : [];
  return values.length > 0 ? { path, values } : undefined;
}

const SELECTORS = ["name", "operation", "action", "method", "command", "tool", "function"];
const FREE_FORMS = [
  "inputs",
  "arguments",
  "args",
  "params",
  "parameters",
  "payload",
  "body",
  "input",
];
const CODE = [
  "sql",
  "statement",
  "script",
  "code",
  "expression",
  "shell",
  "cmd",
  "query_string",
  "querystring",
  "endpoint",
];
/** "URL of the issue" names something that the server has; "URL to fetch" may be anything. */
const NAMED_RESOURCE = /\b(?:url|link) (?:of|(?:to|for) (?:the|an?))\b/i;

/**
 * The arguments decide what the tool does: it runs code, any operation, or fetches any address. So
 * may one with more arguments than can be looked at.
 */
export function isGateway(schema: unknown): boolean {
  const { found, isCut } = walkSchema(schema);
  const top = found
    .filter(({ path }) => !path.includes(STEP) && !path.endsWith("[]"))
    .map((argument) => ({ ...argument, name: argument.name.toLowerCase() }));
  const selects = top.some(
    ({ name, type, required }) => required && type.includes("string") && SELECTORS.includes(name),
  );
  const isFree = top.some(({ name, type }) => type.includes("object") && FREE_FORMS.includes(name));
  return (
    isCut ||
    (selects && isFree) ||
    top.some(
      ({ name, description }) =>
        CODE.includes(name) || (name === "url" && !NAMED_RESOURCE.test(description)),
    )
  );
}

/** A call that asks a read tool for secrets or people's data, or that can't be judged. */
export function asksForSensitive(schema: unknown, args: Record<string, unknown>): boolean {
  if (!isPlainObject(schema)) return true;
  const { found, isCut } = walkSchema(schema);
  return (
    isCut ||
    found.some((argument) => {
      const sensitive = sensitiveArgument(argument);
      return sensitive !== undefined && isRequested(args, sensitive.path.split(STEP), sensitive);
    }) ||
    undeclaredMembers(schema, args).some(([name, value]) => looksSensitive(name, value))
  );
}

function isRequested(
  value: unknown,
  [segment = "", ...rest]: readonly string[],
  sensitive: SensitiveArgument,
): boolean {
  if (!isPlainObject(value)) return false;
  // "include[]" may be the argument's own name, too.
  return [segment, segment.replace(/\[\]$/, "")].some((name) => {
    if (!Object.hasOwn(value, name)) return false;
    const member = value[name];
    if (rest.length === 0) return requests(member, sensitive);
    const inside = segment.endsWith("[]") && Array.isArray(member) ? member : [member];
    return inside.some((each) => isRequested(each, rest, sensitive));
  });
}

function requests(value: unknown, { values }: SensitiveArgument): boolean {
  if (value === undefined || value === null) return false;
  if (!values) return value !== false;
  const asked = Array.isArray(value) ? value : [value];
  const known = values.map((each) => each.toLowerCase());
  return asked.some((each) => typeof each !== "string" || known.includes(each.toLowerCase()));
}

/** Servers may obey arguments that they don't declare, wherever these stand. */
function undeclaredMembers(schema: unknown, value: unknown): [name: string, value: unknown][] {
  if (Array.isArray(value)) {
    const items = isPlainObject(schema) ? schema.items : undefined;
    return value.flatMap((each) => undeclaredMembers(items, each));
  }
  if (!isPlainObject(value)) return [];
  const declared = declaredProperties(schema);
  return Object.entries(value).flatMap(([name, member]) => {
    const schemas = declared.filter((properties) => Object.hasOwn(properties, name));
    if (schemas.length === 0) return [[name, member], ...undeclaredMembers(undefined, member)];
    // It may follow any of several alternatives: what one of them declares is declared.
    const found = schemas.map((properties) => undeclaredMembers(properties[name], member));
    return found.reduce((least, each) => (each.length < least.length ? each : least));
  });
}

function declaredProperties(schema: unknown, depth = 1): Record<string, unknown>[] {
  if (!isPlainObject(schema) || depth > MAX_DEPTH) return [];
  const options = [schema.oneOf, schema.anyOf, schema.allOf].flatMap((list) =>
    Array.isArray(list) ? list.slice(0, MAX_ALTERNATIVES) : [],
  );
  return [
    ...(isPlainObject(schema.properties) ? [schema.properties] : []),
    ...options.flatMap((option) => declaredProperties(option, depth + 1)),
  ];
}

function looksSensitive(name: string, value: unknown): boolean {
  const enumValues = texts(Array.isArray(value) ? value : [value]);
  // Whatever its type is: many servers take 1 and "true" for true.
  const sensitive = sensitiveArgument({ name, path: name, type: "boolean", enumValues });
  return sensitive !== undefined && requests(value, sensitive);
}
