/*
 * Shows a sheet with the ways to pay a request: copying the UPI id, scanning a code, or opening an
 * app on this device. The sheet itself only reports whether the user chose to open an app;
 * showUpiPaySheet acts on that after it has closed. If the message disappears meanwhile, the sheet
 * closes and the user is told so instead.
 */
import type { PageProps } from "#core/pages.ts";
import { showGone } from "#features/chat/bubble/actions/show-gone.ts";
import type { BubbleProps } from "#features/chat/bubble/bubble-props.ts";
import { useCloseWhenGone } from "#features/media/viewer/use-closing.ts";
import { upiLink } from "#platform/upi-link.ts";
import { decodePayRequest, type PayRequest } from "#records/cards/pay-request.ts";
import { isGone } from "#records/conversation.ts";
import { attempt } from "#ui/attempt.ts";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { VelmuraQr } from "#ui/elements/codes/velmura-qr.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { copyUpiId } from "./copy-upi-id.ts";
import styles from "./upi-pay-sheet.module.css";

/** No camera reads a longer link from a code of this size, and no real UPI id makes one. */
const longestInCode = 1500;

type Asked = Pick<BubbleProps, "conversation" | "message">;

/** Shows the ways in which a request can be paid, for as long as it stands. */
export async function showUpiPaySheet(here: Place, { conversation, message }: Asked): Promise<void> {
  const request = decodePayRequest(message.text);
  // Gives true only when the button for opening an app closed the sheet; any other way of closing
  // leads to no payment.
  const opensApp = await showVelmuraModal<Asked, true>(here, UpiPaySheet, { conversation, message });
  // The place may have gone away while the sheet was open, and then there is nowhere left to show
  // anything.
  if (here.gone) return;
  // Checked before the user's choice, so that no app is opened for a request that has been taken
  // back.
  if (isGone(conversation, message)) showGone(here);
  else if (opensApp) await openUpi(here, request);
}

async function openUpi(here: Place, { amount, note, vpa }: PayRequest): Promise<void> {
  // A failure counts the same as finding no app, so both end in the one notice below.
  const opened = await here.app.program.platform.desk.openUpi({ vpa, amount, note }).catch(() => false);
  if (!opened && !here.gone) showVelmuraSnack(here, "No UPI app found on this device", { kind: "error" });
}

function UpiPaySheet({ conversation, message, close }: Asked & PageProps<true>) {
  const here = usePlace();
  const request = decodePayRequest(message.text);
  // Closes the sheet as soon as the message is gone, so that nobody pays from a stale copy;
  // showUpiPaySheet then finds the same and says so.
  useCloseWhenGone(conversation, message, close);
  // Built from the whole request, so its length depends on what the asker sent. At 1500 characters
  // the code is still drawn; at 1501 it is left out, and copying and opening an app remain.
  const link = upiLink(request);
  return (
    <div className={styles.sheet}>
      <Text verbatim as="h2" className={styles.amount}>{`₹${request.amount}`}</Text>
      <Text verbatim selectable className={styles.vpa}>
        {request.vpa}
      </Text>
      {request.note && (
        <Text verbatim dir="auto" className={styles.note}>
          {request.note}
        </Text>
      )}
      <div className={styles.way}>
        <VelmuraButton
          label="Copy UPI ID"
          icon="contentCopy"
          onPressed={() => attempt(here, () => copyUpiId(here, request))}
        />
        <Text>Then open any UPI app, choose Pay to UPI ID, paste it and enter the amount.</Text>
      </div>
      {link.length <= longestInCode && (
        <div className={styles.way}>
          <VelmuraQr data={link} size={168} />
          <Text>Paying from a phone? Scan this with its UPI app.</Text>
        </div>
      )}
      <div className={styles.way}>
        <VelmuraButton
          label="Open BHIM, Paytm or a bank app"
          icon="openInNew"
          kind="secondary"
          onPressed={() => close(true)}
        />
        <Text>Google Pay and PhonePe do not accept a payment to a person opened from another app.</Text>
      </div>
    </div>
  );
}
