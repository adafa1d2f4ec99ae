/** Stands for an object whose operations only the other side knows. What is none fails there. */
export function standIn<T extends object>(call: (name: string, args: unknown[]) => Promise<unknown>): T {
  return new Proxy<Record<string, unknown>>(Object.create(null), {
    has: () => true,
    get(made, name) {
      // With a "then", whoever gets it from a promise would wait for it as for another one.
      if (typeof name === "symbol" || name === "then") return undefined;
      made[name] ??= (...args: unknown[]) => call(name, args);
      return made[name];
    },
  }) as T;
}
