/*
 * Checks how a command line is read and how it is rewritten for a restart. The table at the end
 * feeds what optionsToGoOn returns back into readOptions, so the two have to agree. Nothing is
 * started, but opened paths are looked up on disk and have to exist.
 */
import { homedir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { optionsToGoOn, readOptions } from "./options.ts";

test("a relay is named as people copy it, and never one that would be reached in the clear", () => {
  const named = (text: string) => readOptions(["--relay", text]).relay;
  expect(named("https://relay.example.org/portal")).toBe("https://relay.example.org");
  expect(named("http://127.0.0.1:8471/")).toBe("http://127.0.0.1:8471");
  // Each fails in its own way: plain http to another computer, no scheme at all, a host name that
  // parses as the scheme, and an empty value, which still counts as given.
  for (const text of ["http://relay.example.org", "relay.example.org", "relay.example.org:443", ""])
    expect(() => named(text), text).toThrow("--relay takes an address such as https://relay.example.org");
});

test("a data folder in the user's home is found there, whatever the shell makes of its name", () => {
  expect(readOptions(["--data=~/second"]).folder).toBe(join(homedir(), "second"));
});

const nothing = { link: undefined, files: [] };

test("a link names neither a file nor an option, and files come as paths or addresses", () => {
  const opened = (...args: string[]) => readOptions(["--", ...args]);
  const file = join(programFolder, "package.json");
  expect(opened(file, pathToFileURL(file).href)).toMatchObject({ link: undefined, files: [file, file] });
  // After the bare "--", "--no-open" is one more opened text and no option, so opening stays
  // "now".
  expect(opened("velmura://add?a=1", file, "--no-open")).toMatchObject({
    link: "velmura://add?a=1",
    files: [],
    opening: "now",
  });
  for (const text of ["C:\\gone.png", "ftp://example.org/a", "strat"])
    expect(() => opened(text), text).toThrow("is no link, no file");
});

test.each([
  [["--data", "/d", "velmura://add"], "now", "asked"],
  [["--data", "/d", "--", programFolder], "now", "asked"],
  [["--background", "--restarted"], "now", "asked"],
  [["--no-open"], "never", "never"],
])(
  "a restart of %j opens a window where there was one, and else once it is asked for",
  (args, open, closed) => {
    // In the first row, a window leaves "--data /d", which reads as "now"; without one,
    // "--background --restarted" is added, which reads as "asked".
    const next = (hasWindow: boolean, launcher?: string) =>
      readOptions(optionsToGoOn(args, hasWindow, launcher)).opening;
    expect([next(true, "/launcher.js"), next(false, "/launcher.js")]).toEqual([open, closed]);
    expect(optionsToGoOn(args, false, undefined).join(), "an older launcher").not.toMatch(
      /background|restarted/,
    );
    expect(readOptions(optionsToGoOn(args, true, "/launcher.js")), "opened once").toMatchObject(nothing);
    const named = ["--relay", "https://relay.example.org", ...args];
    // The relay and its value are two arguments here, and both have to go.
    expect(optionsToGoOn(named, true, undefined), "named once").toEqual(optionsToGoOn(args, true, undefined));
  },
);
