/**
 * Rearranges the page and lets the elements slide from where they were seen to their new places. How long that takes is
 * said by the transition in their style; without one they stand there at once.
 */
export function makeWay(elements: HTMLElement[], rearrange: () => void): void {
  const before = elements.map((element) => element.getBoundingClientRect());
  rearrange();
  for (const element of elements) element.style.transition = "none"; // whatever slides already has arrived
  const shifts = elements.map((element, index) => {
    const { left, top } = element.getBoundingClientRect();
    return { x: (before[index]?.left ?? left) - left, y: (before[index]?.top ?? top) - top };
  });
  elements.forEach((element, index) => {
    const { x, y } = shifts[index] ?? { x: 0, y: 0 };
    if (Math.abs(x) >= 1 || Math.abs(y) >= 1) element.style.translate = `${x}px ${y}px`;
  });
  document.body.getBoundingClientRect(); // the browser has to know the start before it can leave it
  for (const element of elements) {
    element.style.transition = "";
    element.style.translate = "";
  }
}
