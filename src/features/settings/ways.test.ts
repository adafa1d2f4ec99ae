/*
 * Checks that the ways through the settings quoted in docs, sources and legal texts exist. The
 * texts are split at "Settings → ", and what follows is matched title by title against the rows of
 * rootPage, going down a page for each further arrow.
 */
import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { AppState } from "#core/hall.ts";
import { thisComputer } from "#platform/node/device.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import type { SettingsPage, SettingsRow } from "#ui/settings/frame/rows.ts";
import { rootPage } from "./root/root-page.ts";

/** What the cards of a page call their own rows, which no table has. */
const inCards: Partial<Record<string, string[]>> = {
  Account: ["Your :Handle", "tap Your Account ID"],
  Notifications: ["Background delivery"],
  "Message actions": ["Message menu"],
};

/**
 * Has the device and nothing else. A title function that reads another part of the app finds
 * undefined here.
 */
const app = { program: { platform: { device: thisComputer() } } } as AppState;

function titleOf(row: SettingsRow | "gap"): string | undefined {
  if (typeof row !== "object") return undefined;
  const title = "page" in row ? row.page.title : row.title;
  const words = typeof title === "function" ? title(app) : title;
  return typeof words === "string" ? words : words[0];
}

/** Whether a text that goes on like this names a row of the page. What a row opens may have names of its own. */
function leadsOn(page: SettingsPage, rest: string): boolean {
  if (inCards[page.title]?.some((title) => rest.startsWith(title))) return true;
  return page.rows.some((row) => {
    const title = titleOf(row);
    if (!title || !rest.startsWith(title)) return false;
    // With a row that opens the page Account, "Account → Your :Handle" leaves " → Your :Handle".
    // The arrow and its blanks are three characters, so "Your :Handle" is looked for on that page.
    // After a row without a page, the rest of the text isn't checked.
    const further = rest.slice(title.length);
    const goesOn = further.startsWith(" → ") && typeof row === "object" && "page" in row;
    return !goesOn || leadsOn(row.page, further.slice(3));
  });
}

function filesOf(place: string): string[] {
  const path = join(programFolder, place);
  if (!statSync(path).isDirectory()) return [path];
  const names = readdirSync(path, { recursive: true, encoding: "utf8" });
  return names.filter((name) => /\.(tsx?|md|html|json)$/.test(name)).map((name) => join(path, name));
}

test("every way into the settings that a text names is there", () => {
  const places = ["README.md", "docs", "src", "relay", "assets/legal"];
  const files = places.flatMap(filesOf).filter((path) => !path.endsWith(".test.ts"));
  const ways = files.flatMap((path) => {
    // Blanks are joined first, so that a way broken over two lines is still found.
    const text = readFileSync(path, "utf8").replace(/\s+/g, " ").replace(/[“”"]/g, "");
    const named = text.replace(/\$\{(device|word)\}/g, app.program.platform.device.word);
    return named.split("Settings → ").slice(1);
  });
  // If the search found nothing, the empty list below would pass without having checked a way.
  expect(ways.length).toBeGreaterThan(50);
  const lost = ways.filter((way) => !way.startsWith("…") && !leadsOn(rootPage, way));
  expect(lost.map((way) => way.slice(0, 60))).toEqual([]);
});
