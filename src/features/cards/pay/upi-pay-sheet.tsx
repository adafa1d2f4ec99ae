import type { PageProps } from "#core/pages.ts";
import { upiLink } from "#platform/upi-link.ts";
import type { PayRequest } from "#records/cards/pay-request.ts";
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

/** Shows the ways in which a request can be paid. */
export async function showUpiPaySheet(here: Place, request: PayRequest): Promise<void> {
  const opensApp = await showVelmuraModal<{ request: PayRequest }, true>(here, UpiPaySheet, { request });
  if (opensApp) await openUpi(here, request);
}

async function openUpi(here: Place, { amount, note, vpa }: PayRequest): Promise<void> {
  const opened = await here.app.program.platform.desk.openUpi({ vpa, amount, note }).catch(() => false);
  if (!opened && !here.gone) showVelmuraSnack(here, "No UPI app found on this device", { kind: "error" });
}

function UpiPaySheet({ request, close }: { request: PayRequest } & PageProps<true>) {
  const here = usePlace();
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
