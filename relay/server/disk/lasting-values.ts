import type { Store } from "./store.ts";

/** A key that the relay makes when it first needs it, and keeps for good. */
export function lastingValue(store: Store, name: string, make: () => string): string {
  const known = store.get<{ value: string }>("SELECT value FROM lasting_values WHERE name = ?", name)?.value;
  if (known !== undefined) return known;
  const value = make();
  store.run("INSERT INTO lasting_values (name, value) VALUES (?, ?)", name, value);
  return value;
}
