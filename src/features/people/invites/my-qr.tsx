import { VelmuraQr } from "#ui/elements/codes/velmura-qr.tsx";
import { Text } from "#ui/text/text.tsx";
import type { Colour } from "#ui/theme/colour.ts";
import styles from "./my-qr.module.css";

/** The colour of the QR codes by which people add each other. */
export const pairingInk: Colour = 0xff0a0b11;

/** The code by which others add the user; there is none before the relay knows the account. */
export function MyQr({ code }: { code: string | undefined }) {
  if (code !== undefined) return <VelmuraQr data={code} size={168} color={pairingInk} testId="my-qr" />;
  return (
    <div className={styles.none}>
      <Text as="p">Turn on “Connect to relay” to get your pairing code.</Text>
    </div>
  );
}
