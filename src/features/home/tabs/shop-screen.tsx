/*
 * Shows a fixed notice in the Shop tab: the logo, a heading and a few words. It has no state and
 * offers nothing to tap.
 */
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./shop-screen.module.css";

/** Announces a store that sells nothing yet. */
export function ShopScreen() {
  return (
    <main className={styles.comingSoon} data-testid="shop-screen">
      <VelmuraLogo size={72} />
      <Text as="h1">Shop is coming</Text>
      <Text as="p">
        Our store will open here. It is being built properly rather than quickly; nothing is sold in it yet.
      </Text>
      <Text className={styles.capsule}>Not available in this build</Text>
    </main>
  );
}
