/*
 * Draws a pie that fills its parent, with a label beside each sector and a ring around the active
 * one. The pointer sets the active index, and `renderSector` compares each sector's index with it
 * to decide where the ring goes. The parent must have a height of its own, because the container
 * takes 100% of it.
 */
import { useState } from 'react';
import {
  Pie,
  type PieLabel,
  type PieLabelLine,
  type PieLabelRenderProps,
  type PieSectorShapeProps,
  PieChart as RechartsPieChart,
  ResponsiveContainer,
  Sector,
  Tooltip,
} from 'recharts';
import { tokens } from '../theme';

export interface PieChartEntry {
  name?: string;
  value?: number;
  color?: string;
  /** Further fields reach a custom label unchanged. */
  [field: string]: unknown;
}

export interface PieChartProps {
  data?: PieChartEntry[];
  dataKey?: string;
  radius?: number;
  startAngle?: number;
  endAngle?: number;
  paddingAngle?: number;
  customLabel?: PieLabel;
  customLabelLine?: PieLabelLine;
}

const DEFAULT_COLOR = '#EFEFEF';
/** Where a label stands, as a multiple of the way from the inner to the outer radius. */
const LABEL_DISTANCE = 1.3;

function renderLabel({ cx, cy, midAngle = 0, innerRadius, outerRadius, name, value }: PieLabelRenderProps) {
  // With radii 50 and 100 this gives 50 + 50 * 1.3 = 115, so the label stands 15 outside the pie.
  const radius = innerRadius + (outerRadius - innerRadius) * LABEL_DISTANCE;
  // Chart angles run counterclockwise while the y axis of SVG points down, hence the minus sign: a
  // `midAngle` of 90 gives a sine of -1 and puts the label above the centre.
  const angle = (-midAngle * Math.PI) / 180;
  const x = cx + radius * Math.cos(angle);
  return (
    <text
      x={x}
      y={cy + radius * Math.sin(angle)}
      fill={tokens.color['ink-soft']}
      textAnchor={x > cx ? 'start' : 'end'}
      dominantBaseline="central"
    >
      {`${name}: ${value}`}
    </text>
  );
}

export function PieChart({
  data = [],
  dataKey = 'value',
  radius = 100,
  startAngle,
  endAngle,
  paddingAngle,
  customLabel = renderLabel,
  customLabelLine,
}: PieChartProps) {
  // The first sector carries the ring at the start and again whenever the pointer leaves.
  const [activeIndex, setActiveIndex] = useState(0);

  // The ring is a second sector over the same angles. For an outer radius of 100 it reaches from
  // 99 to 110; the overlap of 1 leaves no gap between the two.
  const renderSector = ({ index, outerRadius, ...sector }: PieSectorShapeProps) => (
    <g>
      <Sector {...sector} outerRadius={outerRadius} />
      {index === activeIndex && (
        <Sector
          {...sector}
          innerRadius={outerRadius - 1}
          outerRadius={outerRadius + 10}
          stroke="none"
          className="kit-pie-ring"
        />
      )}
    </g>
  );

  return (
    <ResponsiveContainer width="100%" height="100%">
      <RechartsPieChart>
        <Tooltip />
        <Pie
          data={data.map((entry) => ({ ...entry, fill: entry.color ?? DEFAULT_COLOR }))}
          dataKey={dataKey}
          cx="50%"
          cy="50%"
          outerRadius={radius}
          startAngle={startAngle}
          endAngle={endAngle}
          paddingAngle={paddingAngle}
          label={customLabel}
          labelLine={customLabelLine}
          shape={renderSector}
          onMouseEnter={(_, index) => setActiveIndex(index)}
          onMouseLeave={() => setActiveIndex(0)}
        />
      </RechartsPieChart>
    </ResponsiveContainer>
  );
}
