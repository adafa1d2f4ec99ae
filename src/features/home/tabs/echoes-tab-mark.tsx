/** The emblem of Zidure in the colour around it: the logo, and three waves that leave it. */
export function EchoesTabMark() {
  return (
    // Larger than its place, to look as heavy as the icons beside it.
    <svg
      width={32}
      height={32}
      viewBox="0 0 100 100"
      style={{ display: "block", margin: -4 }}
      aria-hidden="true"
    >
      <g fill="currentColor" fillRule="evenodd">
        <path d="M4 60a24 24 0 1 0 48 0a24 24 0 1 0-48 0M44.2 65.9A17.2 17.2 0 1 0 37.1 74.6Q39 73.7 42.6 73.8Q42.8 69.5 44.2 65.9" />
        <rect x="22.2" y="58.4" width="11.5" height="8" rx="1.6" />
      </g>
      <g fill="none" stroke="currentColor" strokeWidth="7" strokeLinecap="round">
        <path d="M25.2 59v-3.3a2.8 2.8 0 0 1 5.6 0V59" strokeWidth="1.6" />
        <path d="M49.9 34A34 34 0 0 1 60.3 70.5" />
        <path d="M56.9 25.5A45 45 0 0 1 70.8 73.9" opacity="0.72" />
        <path d="M64 17.1A56 56 0 0 1 81.3 77.3" opacity="0.48" />
      </g>
    </svg>
  );
}
