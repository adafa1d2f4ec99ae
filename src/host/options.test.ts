import { expect, test } from "vitest";
import { readOptions } from "./options.ts";

test("a relay is named as people copy it, and never one that would be reached in the clear", () => {
  const named = (text: string) => readOptions(["--relay", text]).relay;
  expect(named("https://relay.example.org/portal")).toBe("https://relay.example.org");
  expect(named("http://127.0.0.1:8471/")).toBe("http://127.0.0.1:8471");
  for (const text of ["http://relay.example.org", "relay.example.org", "relay.example.org:443", ""])
    expect(() => named(text), text).toThrow("--relay takes an address such as https://relay.example.org");
});
