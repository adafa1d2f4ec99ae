/*
 * Drives both croppers through their kit page, and tells what was saved from the text that each
 * answer leaves there.
 */
import { expect, test } from "vitest";
import { openWindow } from "#test/window.ts";

test("what is saved is what the user moved into the frame, and a damaged picture can't be saved", {
  timeout: 90_000,
}, async () => {
  const { page } = await openWindow("/kit?only=croppers");
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();

  await press("Avatar");
  await press("Use photo");
  await page.getByText("image/png 512 × 512").waitFor();

  await press("Banner");
  await page.getByTestId("banner-crop-ratio").waitFor();
  const area = page.getByTestId("banner-crop-area");
  await area.press("+");
  await area.hover();
  await page.mouse.down();
  // So far to the lower right, the offset stops at 0 and the crop starts at the picture's upper
  // left corner. The smaller window must then keep that corner, where centring anew would lose it.
  await page.mouse.move(2000, 2000);
  await page.mouse.up();
  await page.setViewportSize({ width: 700, height: 600 });
  await press("Save");
  await page.getByText("0 0 192 58").waitFor();

  await press("Damaged banner");
  await page.getByText("Could not open that picture — try another.").waitFor();
  await expect.poll(() => page.getByTestId("banner-crop-save").isDisabled()).toBe(true);
});
