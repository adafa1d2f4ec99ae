import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import styles from "./echoes-mark.module.css";

/** From the logo outwards: how far each wave is from its middle, and how strong. */
const waves = [
  { radius: 34, opacity: 1 },
  { radius: 45, opacity: 0.72 },
  { radius: 56, opacity: 0.48 },
] as const;

interface EchoesMarkProps {
  size: number;
  /** With the product's logo in its own colours. Otherwise all of it has the colour around it. */
  logo?: boolean;
  /** How far each wave has come, from 0 to 1. */
  levels?: readonly number[];
  testId?: string;
}

/** The emblem of Zidure: the logo, and three waves that leave it. */
export function EchoesMark({ size, logo = false, levels = [], testId }: EchoesMarkProps) {
  const lang = useLang();
  return (
    <span
      className={styles.mark}
      style={{ width: size, height: size }}
      role="img"
      aria-label={lang.tx("Zidure")}
      data-testid={testId}
    >
      <svg viewBox="0 0 100 100" aria-hidden="true">
        {!logo && <LogoFigure />}
        {waves.map(({ radius, opacity }, index) => {
          const level = Math.min(Math.max(levels[index] ?? 1, 0), 1);
          return (
            level > 0 && <path key={radius} d={arc(radius - (1 - level) * 7)} opacity={opacity * level} />
          );
        })}
      </svg>
      {logo && (
        <span className={styles.logo}>
          <VelmuraLogo size={size * 0.48} />
        </span>
      )}
    </span>
  );
}

function LogoFigure() {
  return (
    <>
      <g fill="currentColor" stroke="none" fillRule="evenodd">
        <path d="M4 60a24 24 0 1 0 48 0a24 24 0 1 0-48 0M44.2 65.9A17.2 17.2 0 1 0 37.1 74.6Q39 73.7 42.6 73.8Q42.8 69.5 44.2 65.9" />
        <rect x="22.2" y="58.4" width="11.5" height="8" rx="1.6" />
      </g>
      <path d="M25.2 59v-3.3a2.8 2.8 0 0 1 5.6 0V59" strokeWidth="1.6" />
    </>
  );
}

/** Around the middle of the logo, from 50 degrees above to 18 below the horizontal. */
function arc(radius: number): string {
  const at = (degrees: number) => {
    const angle = (degrees * Math.PI) / 180;
    return `${(28 + radius * Math.cos(angle)).toFixed(2)} ${(60 + radius * Math.sin(angle)).toFixed(2)}`;
  };
  return `M${at(-50)}A${radius} ${radius} 0 0 1 ${at(18)}`;
}
