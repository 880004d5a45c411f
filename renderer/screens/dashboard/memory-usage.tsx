/*
 * Draws the public memory of a token as a pie of used and free bytes, with a dropdown if there are
 * several tokens. The state holds only the chosen id; label and figures are looked up in the props
 * at each render, so new figures for that token show up by themselves. SliceLabel is passed to the
 * chart, which supplies the geometry of each slice.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PieLabelRenderProps } from 'recharts';
import type { TokenDto } from '../../foundation/records/token-dto';
import { DropdownSelect } from '../../foundation/widgets';
import { Card, CardSizeTypes, PieChart } from '../../kit';

export interface MemoryUsageProps {
  tokens: TokenDto[];
}

/** The memory of one hardware token as a chart; the user chooses among several. */
export default function MemoryUsage({ tokens }: MemoryUsageProps) {
  const { t } = useTranslation();
  // The first token is taken on mounting only; later changes of the list don't alter the choice.
  const [chosenId, setChosenId] = useState(tokens[0]?.id);
  const chosen = tokens.find(({ id }) => id === chosenId);
  // Covers an empty list as well as a chosen token that is no longer in it.
  if (!chosen) return null;
  const { label, totalPublicMemory, freePublicMemory: free } = chosen.tokenInfo;
  const slices = [
    { name: 'Used', color: '#2bba7e', value: free ? totalPublicMemory - free : 0 },
    { name: 'Free', color: '#cccccc', value: free || 0 },
  ];
  return (
    <Card size={CardSizeTypes.LARGE} className="dashboard-memory">
      <div>
        <h2>{t('dashboard.mem-use-header')}</h2>
        <p>{t('dashboard.mem-use-overview')}</p>
      </div>
      {tokens.length > 1 ? (
        <DropdownSelect
          className="dashboard-chooser"
          items={tokens.map(({ id, tokenInfo }) => ({ id, label: tokenInfo.label, value: id }))}
          selectedValue={label}
          onSelectOption={setChosenId}
        />
      ) : (
        <p>{label}</p>
      )}
      <div className="dashboard-chart">
        <PieChart
          data={slices}
          radius={90}
          dataKey="value"
          customLabel={SliceLabel}
          customLabelLine={false}
        />
      </div>
    </Card>
  );
}

/** The chart widens the slice under the pointer by this much. */
const RING = 10;
/**
 * Relative to the font size: at 13 pixels, lines are 15.6 pixels apart.
 */
const LINE_EM = 1.2;

/** Name, size and unit, one under the other, outwards from the edge of the slice. */
function SliceLabel({ cx, cy, midAngle = 0, outerRadius, name, value }: PieLabelRenderProps) {
  // The angle is counted in degrees against the clock, while y grows downwards in SVG, hence the
  // minus. At 90 degrees the sine becomes -1, which puts the point straight above the centre.
  const angle = (-midAngle * Math.PI) / 180;
  const x = cx + outerRadius * Math.cos(angle);
  const y = cy + outerRadius * Math.sin(angle);
  // The half in which the point lies decides the anchor and the shift, so that the text runs away
  // from the pie and clears the widened slice.
  const isLeft = x < cx;
  const isAbove = y < cy;
  // Above the centre the first line moves up by (1 - 3) * 1.2 = -2.4 em, so the third ends at the
  // height of the point; below, it starts 1.2 em down. The lines also serve as React keys and so
  // have to differ.
  const lines = [name, value, 'bytes'];
  return (
    <text
      x={x}
      y={y}
      fontSize={13}
      fill="#353535"
      textAnchor={isLeft ? 'end' : 'start'}
      transform={`translate(${isLeft ? -RING : RING} ${isAbove ? -RING : RING})`}
    >
      {lines.map((line, index) => (
        <tspan
          key={line}
          x={x}
          dy={`${index === 0 ? (isAbove ? 1 - lines.length : 1) * LINE_EM : LINE_EM}em`}
        >
          {line}
        </tspan>
      ))}
    </text>
  );
}
