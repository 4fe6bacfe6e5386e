// The pages that the scripts draw.

export const chartPage = `<style>
  .bars { display: grid; grid-template-columns: auto 1fr auto; gap: 8px 12px; align-items: center }
  .bar { height: 16px; border-radius: 4px }
  .amount, p { color: var(--muted-foreground); font-variant-numeric: tabular-nums }
  label { display: flex; gap: 12px; align-items: center; margin-bottom: 16px }
</style>
<h2>What goes into the bread</h2>
<label>Servings <input type="range" min="2" max="30" value="10"> <output></output></label>
<div class="bars"></div>
<p>Amounts from <code>morvalen-demo/recipes</code>. More on <a href="https://example.com/bread">baker's percentages</a>.</p>
<script>
  const grams = { Flour: 50, Water: 34, Starter: 10, Oil: 3, Salt: 1 }
  const slider = document.querySelector('input')
  function draw() {
    document.querySelector('output').textContent = slider.value
    document.querySelector('.bars').innerHTML = Object.entries(grams).map(([name, amount], index) =>
      \`<span>\${name}</span><div class="bar" style="width:\${amount * 2}%;background:var(--chart-\${index + 1})"></div>
       <span class="amount">\${amount * slider.value} g</span>\`).join('')
  }
  slider.oninput = draw
  draw()
</script>`

/**
 * The source is a path within the project, the same one that the drawing program writes to, so
 * that program has to run before the picture can appear. The colour and the radius are variables
 * that the page does not define, so they must come from whatever surrounds it.
 */
export const picturePage = `<figure style="margin:0;text-align:center">
  <img src="morvalen-demo/hills.png" alt="Hills under a low sun" style="border-radius:var(--radius)">
  <figcaption style="color:var(--muted-foreground)">A file of the project, shown in a page without a network</figcaption>
</figure>`

/**
 * Clicking a button submits its value twice, as plain text and as a record: Rye sends "Rye" and {
 * bread: 'Rye' }. The function mark is the only place that changes how the choices look. It runs
 * once at the start, which covers a page opened after the answer was given, and again on each
 * morvalen:answer event. Buttons work only while an answer is awaited. Without an answer the
 * optional chaining gives undefined, which equals no button's value, so no section is marked. A
 * changed button value changes the submitted record too.
 */
export const choicePage = `<style>
  .choices { display: grid; grid-template-columns: repeat(auto-fit, minmax(160px, 1fr)); gap: 12px }
  section { padding: 12px; border: 1px solid var(--border); border-radius: var(--radius); background: var(--card) }
  section.chosen { border-color: var(--primary) }
  h3 { margin: 0 } p { margin: 4px 0 12px; color: var(--muted-foreground) }
</style>
<h2>Which bread comes next?</h2>
<div class="choices">
  <section><h3>Rye</h3><p>Dense and sour. Two days.</p><button value="Rye">Choose rye</button></section>
  <section><h3>Spelt</h3><p>Nutty and soft. One evening.</p><button value="Spelt">Choose spelt</button></section>
  <section><h3>Wheat</h3><p>Light and crisp. One night.</p><button value="Wheat">Choose wheat</button></section>
</div>
<script>
  const buttons = document.querySelectorAll('button')
  for (const button of buttons) button.onclick = () => morvalen.submit(button.value, { bread: button.value })
  function mark() {
    for (const button of buttons) {
      button.disabled = !morvalen.waiting
      button.parentElement.classList.toggle('chosen', morvalen.answer?.bread === button.value)
    }
  }
  addEventListener('morvalen:answer', mark)
  mark()
</script>`
