import { Session } from "node:inspector/promises";

/**
 * Every text that can be reached from an object: in fields, private ones too, lists, sets and maps. What only a closure
 * holds isn't found, nor what lies behind one of `except`.
 */
export async function textsWithin(root: object, except: readonly object[]): Promise<Set<string>> {
  const inspector = new Session();
  inspector.connect();
  const texts = new Set<string>();
  const seen = new Set<unknown>(except);
  const left: unknown[] = [root];
  try {
    for (let value = left.pop(); left.length > 0 || value !== undefined; value = left.pop()) {
      if (typeof value === "string") texts.add(value);
      if (typeof value !== "object" || value === null || seen.has(value) || ArrayBuffer.isView(value))
        continue;
      seen.add(value);
      if (value instanceof Map || value instanceof Set) left.push(...[...value.entries()].flat());
      else left.push(...Object.entries(value).flat(), ...(await privateValues(inspector, value)));
    }
  } finally {
    inspector.disconnect();
  }
  return texts;
}

/** Only a debugger can read them, and it can only be handed an object through a global. */
async function privateValues(inspector: Session, owner: object): Promise<unknown[]> {
  if (Array.isArray(owner) || Object.getPrototypeOf(owner) === Object.prototype) return [];
  const values: unknown[] = [];
  const idOf = async (inspected: object) => {
    Object.assign(globalThis, { inspected });
    const { result } = await inspector.post("Runtime.evaluate", { expression: "inspected" });
    Reflect.deleteProperty(globalThis, "inspected");
    return result.objectId ?? "";
  };
  const found = await inspector.post("Runtime.getProperties", { objectId: await idOf(owner) });
  const { privateProperties = [] } = found as { privateProperties?: typeof found.result };
  await inspector.post("Runtime.callFunctionOn", {
    objectId: await idOf(values),
    functionDeclaration: "function (...all) { this.push(...all); }",
    arguments: privateProperties.map(
      ({ value }) => ({ objectId: value?.objectId, value: value?.value }) as object,
    ),
  });
  return values;
}
