// Reading values that nothing vouches for: a model's tool arguments, a tool's details, an extension's data.

/** A record's own member, or a list's element; nothing for any other value. */
export function field(value: unknown, name: string): unknown {
  if (typeof value !== "object" || value === null || !Object.hasOwn(value, name)) return undefined;
  return name === "length" && Array.isArray(value) ? undefined : Reflect.get(value, name);
}

export function stringField(value: unknown, name: string): string | undefined {
  const member = field(value, name);
  return typeof member === "string" ? member : undefined;
}

export function numberField(value: unknown, name: string): number | undefined {
  const member = field(value, name);
  return typeof member === "number" ? member : undefined;
}

/** A record's member that is a list; empty when it is anything else. */
export function listField(value: unknown, name: string): readonly unknown[] {
  const member = field(value, name);
  return Array.isArray(member) ? member : [];
}
