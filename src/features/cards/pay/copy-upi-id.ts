/*
 * Copies the UPI id of a request and then confirms it, naming the amount where there is one.
 */
import type { PayRequest } from "#records/cards/pay-request.ts";
import type { Words } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

export async function copyUpiId(here: Place, { amount, vpa }: PayRequest): Promise<void> {
  await here.app.program.platform.desk.copy(vpa);
  // An amount of "?" can't be named, so the shorter sentence is used.
  const copied: Words =
    amount && amount !== "?"
      ? ["UPI ID copied — pay ₹{0} to it in any UPI app", amount]
      : "UPI ID copied — paste in any UPI app";
  showVelmuraSnack(here, copied, { kind: "success" });
}
