// Amounts are in cents.
const lines = [
  { article: 'Team plan, April', net: 6055, tax: 19 },
  { article: 'Printed handbook', net: 2930, tax: 7 },
  { article: 'Delivery', net: 1485, tax: 5 },
];

const withTax = ({ net, tax }) => Math.round(net * (1 + tax / 100));
const total = Math.round(lines.map(withTax).reduce((sum, amount) => sum + amount));
const money = cents => (cents / 100).toFixed(2);

for (const { article, net, tax } of lines) {
  const row = document.querySelector('tbody').insertRow();
  for (const text of [article, money(net), `${tax} %`]) row.insertCell().textContent = text;
}
document.querySelector('#total').textContent = money(total);

// This fault is there for the QA agent to find.
document.querySelector('#download').addEventListener('click', () => {
  throw new Error('The font for the PDF is missing.');
});
