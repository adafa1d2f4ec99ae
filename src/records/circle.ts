import { asObject } from "#core/json.ts";

/** A named set of chats, which only this device knows. */
export interface CircleDef {
  readonly id: string;
  readonly name: string;
  /** Nothing reads these three. Stored circles and backups may have them, so they are kept as they come. */
  readonly ds: number;
  readonly pr: boolean;
  readonly mu: boolean;
}

/** What is stored under a circle's id. */
export type StoredCircle = Omit<CircleDef, "id">;

export function circleToJson({ name, ds, pr, mu }: StoredCircle) {
  return { n: name, ...(ds > 0 && { ds }), ...(pr && { pr }), ...(mu && { mu }) };
}

export function circleFromJson(json: unknown): StoredCircle | undefined {
  const stored = asObject(json);
  if (!stored) return undefined;
  const { n, ds, pr, mu } = stored;
  return {
    name: typeof n === "object" && n !== null ? JSON.stringify(n) : String(n ?? ""),
    ds: typeof ds === "number" ? Math.trunc(ds) : 0,
    pr: pr === true,
    mu: mu === true,
  };
}
