/*
 * Shows each exported drawing with its name, so that a new export turns up here without further
 * work.
 */
import styles from "../../kit/kit.module.css";
import { Icon, type IconName } from "./icon.tsx";
import * as icons from "./icons.ts";

export function Icons() {
  return (
    <ul className={styles.tiles}>
      {Object.keys(icons).map((name) => (
        <li key={name}>
          <Icon name={name as IconName} />
          {name}
        </li>
      ))}
    </ul>
  );
}
