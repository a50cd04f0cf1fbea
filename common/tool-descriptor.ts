/** What a tool answers: `ok`, and fields of its own. */
export interface ToolPayload {
  ok: boolean;
  /**
   * Unknown, so a reader has to narrow a field's type before using it.
   */
  [field: string]: unknown;
}

export interface ToolProperty {
  type: "string" | "integer" | "boolean" | "array";
  description?: string;
  default?: string | number | boolean;
  enum?: readonly string[];
  minimum?: number;
  maximum?: number;
  items?: { type: "string" };
  maxItems?: number;
}

/** JSON Schema, as agents expect it. */
interface ToolInputSchema {
  type: "object";
  properties: Record<string, ToolProperty>;
  /**
   * Plain strings: the compiler does not compare them with the keys of `properties`, so a renamed
   * property has to be renamed here too.
   */
  required: readonly string[];
  /**
   * By the schema, an argument that is not among the properties makes the call invalid.
   */
  additionalProperties: false;
}

export interface ToolDescriptor {
  name: string;
  description: string;
  inputSchema: ToolInputSchema;
  annotations: {
    readOnlyHint: boolean;
    destructiveHint: boolean;
    idempotentHint: boolean;
    openWorldHint: boolean;
  };
}

/** By its annotations the tool only reads, and only here. */
export function tool(
  name: string,
  description: string,
  properties: Record<string, ToolProperty>,
  required: readonly string[] = [],
): ToolDescriptor {
  return {
    name,
    description,
    inputSchema: { type: "object", properties, required, additionalProperties: false },
    annotations: {
      readOnlyHint: true,
      destructiveHint: false,
      idempotentHint: true,
      openWorldHint: false,
    },
  };
}

/** Gives a tool the annotations of one that changes something. */
export function changing(descriptor: ToolDescriptor): ToolDescriptor {
  // Works on copies, so the descriptor passed in keeps its own annotations. The destructive and
  // open-world hints are carried over as they were: after `tool` both stay false.
  const annotations = { ...descriptor.annotations, readOnlyHint: false, idempotentHint: false };
  return { ...descriptor, annotations };
}

export function text(description?: string): ToolProperty {
  // Without a description the key is left out altogether instead of being present as undefined;
  // spreading false adds nothing.
  return { type: "string", ...(description !== undefined && { description }) };
}

/**
 * One object shared by all its users, so changing it in place would change each of them.
 */
export const flag: ToolProperty = { type: "boolean" };

export function texts(
  description: string,
  more: Pick<ToolProperty, "maxItems"> = {},
): ToolProperty {
  // `description` comes last, after the spread of `more`.
  return { type: "array", items: { type: "string" }, ...more, description };
}

/**
 * Both bounds are inclusive, and nothing here compares the default with them: `wholeNumber(1, 50,
 * 20)` allows 1 to 50 and names 20 as the default.
 */
export function wholeNumber(minimum: number, maximum: number, byDefault: number): ToolProperty {
  return { type: "integer", minimum, maximum, default: byDefault };
}
