import type { Json } from "#platform/platform.ts";

/** An answer that says no. Unlike other errors it undoes no writes, so a wrong PIN stays counted. */
export class Refusal extends Error {
  override readonly name = "Refusal";
  constructor(
    readonly status: number,
    readonly code: string,
    readonly more: { [key: string]: Json } = {},
    readonly headers: Record<string, string> = {},
  ) {
    super(code);
  }
}
