const steps = 720;

/** The edge of every avatar, which rises and falls in 17 shallow waves, as SVG and canvas draw it. */
export function scallopPath(width: number, height: number): string {
  const x = width / 2;
  const y = height / 2;
  const points = Array.from({ length: steps + 1 }, (_, step) => {
    const angle = (step / steps) * 2 * Math.PI;
    const radius = Math.min(x, y) * (0.972 + 0.028 * Math.cos(17 * angle));
    return `${x + radius * Math.cos(angle)} ${y + radius * Math.sin(angle)}`;
  });
  return `M${points.join("L")}Z`;
}
