import type { Json } from "#platform/platform.ts";

/** An answer that says no. What was noted on the way to it, such as a wrong PIN, stays noted. */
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
