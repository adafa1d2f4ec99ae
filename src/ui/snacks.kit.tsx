/*
 * Shows a success, an error and a notice with an action, one for each button. They share the
 * `snacks` of the app, which hold one notice at a time, so each click replaces what the last one
 * showed.
 */
import { useAppState } from "./app-scope.tsx";
import styles from "./kit/kit.module.css";
import { Text } from "./text.tsx";

export function Snacks() {
  const { snacks } = useAppState();
  // Restores nothing; it only replaces the notice that offered it.
  const undo = { label: "Undo", run: () => snacks.showVelmuraSnack("It is back", { kind: "info" }) };
  return (
    <>
      <button
        type="button"
        className={styles.opener}
        onClick={() => snacks.showVelmuraSnack("Saved", { kind: "success" })}
      >
        <Text>Say that it is saved</Text>
      </button>{" "}
      <button
        type="button"
        className={styles.opener}
        onClick={() => snacks.showVelmuraSnack("It couldn't be saved", { kind: "error" })}
      >
        <Text>Say that it isn't</Text>
      </button>{" "}
      <button
        type="button"
        className={styles.opener}
        onClick={() => snacks.showVelmuraSnack("Deleted for you", { action: undo })}
      >
        <Text>Offer to undo it</Text>
      </button>
    </>
  );
}
