import { useApp, useAppState } from "../ui/app-scope.tsx";
import { VelmuraLogo } from "../ui/brand/velmura-logo.tsx";
import { Text } from "../ui/text/text.tsx";
import styles from "./home-screen.module.css";

/** What there is to see so far: whether the relay answers. */
export function HomeScreen() {
  const relayAnswers = useApp((app) => app.link.relayAnswers);
  const { device } = useAppState().program.platform;
  return (
    <main className={styles.screen}>
      <VelmuraLogo size={112} />
      <Text as="h1">Velmura</Text>
      <Text as="p" className={styles.promise}>
        Say things to each other, and to nobody else.
      </Text>
      <p className={styles.state} role="status" data-relay={relayAnswers}>
        {relayAnswers === undefined && <Text>Looking for the relay…</Text>}
        {relayAnswers === true && <Text>{`This ${device.word} is ready, and the relay answers.`}</Text>}
        {relayAnswers === false && <Text>The relay doesn't answer.</Text>}
      </p>
    </main>
  );
}
