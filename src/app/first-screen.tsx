/*
 * Shows a newcomer the logo, the name and the promise, with a status line that follows the relay's
 * state.
 */
import { useApp, useAppState } from "../ui/app-scope.tsx";
import logo from "../ui/velmura-logo.svg";
import styles from "./first-screen.module.css";

/** What a newcomer sees until there is an account to open. */
export function FirstScreen() {
  // Has three values: undefined means no answer is known yet. The strict comparisons below keep
  // that apart from false, so that exactly one sentence shows for each.
  const relayAnswers = useApp((app) => app.link.relayAnswers);
  const { device } = useAppState().program.platform;
  return (
    <main className={styles.screen}>
      <img className={styles.logo} src={logo} alt="" />
      <h1>Velmura</h1>
      <p className={styles.promise}>Say things to each other, and to nobody else.</p>
      <p className={styles.state} role="status" data-relay={relayAnswers}>
        {relayAnswers === undefined && "Looking for the relay…"}
        {relayAnswers === true && `This ${device.word} is ready, and the relay answers.`}
        {relayAnswers === false && "The relay doesn't answer."}
      </p>
    </main>
  );
}
