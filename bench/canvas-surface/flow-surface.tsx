import { Background, Handle, type NodeProps, type Node, Position, ReactFlow, useEdgesState, useNodesState } from '@xyflow/react'
import { memo } from 'react'
import '@xyflow/react/dist/base.css'
import { connections, group, windows, ZOOM } from './content'

type PictureNode = Node<{ title: string; picture: string }, 'picture'>

const Picture = memo(function Picture({ data }: NodeProps<PictureNode>) {
  return (
    <>
      <div className="canvas-node-title">
        <b>{data.title}</b>
      </div>
      <div className="canvas-node-surface">
        <div className="canvas-node-content">
          <img src={data.picture} alt="" draggable={false} />
        </div>
      </div>
      <Handle type="target" position={Position.Left} />
      <Handle type="source" position={Position.Right} />
    </>
  )
})

const nodeTypes = { picture: Picture }
const edges = connections.map(({ id, fromWindowId, toWindowId }) => ({ id, source: fromWindowId, target: toWindowId }))

export function FlowSurface({ isGroupSelected }: { isGroupSelected: boolean }) {
  const [nodes, , onNodesChange] = useNodesState<PictureNode>(
    windows.map(({ id, x, y, width, height, title, data }) => ({
      id,
      type: 'picture',
      position: { x, y },
      width,
      height,
      selected: isGroupSelected && group.has(id),
      data: { title, picture: String(data.picture) },
    })),
  )
  const [shownEdges, , onEdgesChange] = useEdgesState(edges)
  return (
    <ReactFlow
      nodes={nodes}
      edges={shownEdges}
      nodeTypes={nodeTypes}
      onNodesChange={onNodesChange}
      onEdgesChange={onEdgesChange}
      defaultViewport={{ x: 40, y: 40, zoom: ZOOM }}
      minZoom={0.05}
      maxZoom={4}
      panOnScroll
    >
      <Background gap={72} />
    </ReactFlow>
  )
}
