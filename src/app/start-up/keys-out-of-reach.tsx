/*
 * Draws a plain notice with a single button that restarts the program. `firstScreenOf` picks it
 * when the start has come to its end, or its watchdog has fired, without the key store having been
 * read.
 */
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./keys-out-of-reach.module.css";

/** Shown when there is an account, but its keys can't be read yet. */
export function KeysOutOfReach() {
  const { program } = useAppState();
  // The account is read on the way through `loadSettings`, so another try takes a whole restart.
  const { busy, run } = useAction(() => program.restart());
  const { word } = program.platform.device;
  return (
    <main className={styles.screen}>
      <VelmuraLogo size={112} />
      <Text as="h1">One moment more</Text>
      <Text as="p">{`This ${word} doesn't hand out your keys yet. Nothing is lost.`}</Text>
      <div className={styles.way}>
        <VelmuraButton label="Try again" busy={busy} onPressed={run} />
      </div>
    </main>
  );
}
