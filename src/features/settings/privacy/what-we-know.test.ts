/*
 * Runs the app against a relay that has a rule for phone numbers and follows the wording as the
 * app learns of it. The home text first claims that no number is held, then drops that claim after
 * a forced refresh. The privacy page must agree: its closing text speaks of the number, and "Phone
 * number" is gone from the list.
 */
import { test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { x25519Pair } from "#crypto/primitives/primitives.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { goToSettings } from "#test/in-settings.ts";
import { startRelay } from "#test/relay.ts";
import { gone } from "#test/window.ts";

test("where the relay asks for phone numbers, nothing says that it has none", {
  timeout: 180_000,
}, async () => {
  const numberRule = { number: "+911234567890", secret: "gateway", escrowPub: toBase64(x25519Pair().pub) };
  const { page } = await atHome(undefined, await startRelay({ folder: await emptyFolder(), numberRule }));
  await page.getByText("No name, number or email — by design").waitFor();
  // The browser's language is a getter without a setter, so it has to be redefined, not assigned.
  // void keeps evaluate from trying to send navigator back.
  await page.evaluate(() => void Object.defineProperty(navigator, "language", { value: "en-IN" }));
  await inWindow(page, ({ discovery }) => discovery.verify.refreshNumberVerify("test", { force: true }));
  await page.getByText("No name or email — by design").waitFor();
  await goToSettings(page, "Privacy");
  await page.getByText(/^We hold no email or name for you, and the mobile number/).waitFor();
  await gone(page.getByText("Phone number", { exact: true }));
});
