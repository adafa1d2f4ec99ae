import { lazyView } from "../lazy-view.tsx";
import type { Place } from "../over/place.ts";

const ScanScreen = lazyView(() => import("./scan-screen.tsx"), "ScanScreen");

/** Opens the scanner, and gives what the first code says. Nothing when the user left it. */
export async function scanCode({ app, layer }: Place): Promise<string | undefined> {
  return (await app.pages.open<object, string>(ScanScreen, {}, { layer }).answer) || undefined;
}

/** Opens the scanner for a code that must mean something: `read` gives what, and others are passed over. */
export async function scanFor<Found>(
  { app, layer }: Place,
  read: (text: string) => Found | undefined,
): Promise<Found | undefined> {
  let found: Found | undefined;
  const accepts = (text: string) => {
    found = read(text);
    return found !== undefined;
  };
  const text = await app.pages.open<object, string>(ScanScreen, { accepts }, { layer }).answer;
  return text === undefined ? undefined : found;
}
